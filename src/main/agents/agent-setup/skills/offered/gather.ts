/**
 * What lies in the folders of a workspace's Skills, and what it says. To look at hundreds of them takes longer than all else
 * that a turn prepares. So what a look has found is kept when nobody waits for it, and holds as long as their state.
 */
import { createSkillHashes, type FolderLook } from "@riziro/storage/skills";
import { createSingleFlight } from "@riziro/storage/work";
import type { SkillSetEntry } from "@riziro/shared/skills";
import type { Skills } from "../interface";
import { readSkillFacts, type SkillFacts, type SkillPlace } from "./skill-facts";

export interface GatheredSkill {
  entry: SkillSetEntry;
  /** The person has allowed exactly this content, and others write there. */
  isOfProject: boolean;
  /** Of all that lies in its folder; empty when that cannot be read whole. */
  hash: string;
  facts: SkillFacts;
}

/** The same array as long as nothing has changed. */
export type GatheredSkills = readonly GatheredSkill[];

/** A look at fewer is over before the thread that tells their state has answered, and it takes memory. */
const WORTH_KEEPING = 50;

export function createSkillGathering({ skillSetOf, stateOf }: Pick<Skills, "skillSetOf" | "stateOf">) {
  const hashOf = createSkillHashes();
  /** By folder, for as long as nothing in it changes. */
  const known = new Map<string, Pick<GatheredSkill, "hash" | "facts">>();
  /** By workspace. */
  const kept = new Map<string, { state: string; skills: GatheredSkills }>();
  const keeping = createSingleFlight<void>();

  async function look(place: SkillPlace, found?: FolderLook, allowed?: string) {
    const hash = await hashOf(place.path, found);
    const before = known.get(place.path);
    const isKnown = hash !== undefined && before?.hash === hash;
    const facts = isKnown ? before.facts : await readSkillFacts(place);
    // The Skill has changed since the person was asked, or while it was read.
    const hasChanged =
      allowed !== undefined && (allowed !== hash || (!isKnown && allowed !== (await hashOf(place.path))));
    // The copy of one that cannot be read whole would fail, and take the other Skills of the turn with it.
    if (!hash || hasChanged) return { hash: "", facts: { ...facts, fault: "unreadable" as const } };
    known.set(place.path, { hash, facts });
    return { hash, facts };
  }

  async function lookAtAll(workspaceSlug: string): Promise<GatheredSkills> {
    const { skills, looks, allowed } = await skillSetOf(workspaceSlug);
    return Promise.all(
      skills.map(async (entry) => {
        const { slug, path } = entry;
        const looked = await look({ slug, path }, looks?.get(path), allowed?.get(path));
        return { entry, isOfProject: allowed?.has(path) === true, ...looked };
      }),
    );
  }

  /** What is wrong with a workspace, a look will tell. */
  const stateFor = async (workspaceSlug: string) =>
    kept.has(workspaceSlug) ? stateOf(workspaceSlug).catch(() => undefined) : undefined;

  return {
    /** Asked as soon as a turn begins, it is there when the turn's Skills are needed. */
    stateFor,

    async gather(workspaceSlug: string, state = stateFor(workspaceSlug)): Promise<GatheredSkills> {
      const before = kept.get(workspaceSlug);
      if (before && before.state === (await state)) return before.skills;
      kept.delete(workspaceSlug);
      return lookAtAll(workspaceSlug);
    },

    /** For the next turn, when this one is over. */
    async keep(workspaceSlug: string, now: GatheredSkills): Promise<void> {
      if (now.length < WORTH_KEEPING || kept.get(workspaceSlug)?.skills === now) return;
      await keeping.run(workspaceSlug, async () => {
        const state = await stateOf(workspaceSlug);
        const skills = state && (await lookAtAll(workspaceSlug));
        // A Skill that changes during the look may have been read halfway.
        if (skills && (await stateOf(workspaceSlug)) === state) kept.set(workspaceSlug, { state, skills });
      });
    },
  };
}
