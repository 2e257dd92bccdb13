/** The Skills that one turn is offered, on any runtime. */
import { join } from "node:path";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import type { AgentPresetPolicy } from "@riziro/shared/presets";
import { parseQuotedFileBlocks } from "@riziro/shared/quotes";
import { AGENT_RUNTIMES, type AgentRuntime } from "@riziro/shared/sessions";
import type { TurnCompanion } from "../../../runs";
import type { Skills } from "../interface";
import { buildSkillCatalogXml } from "./catalog";
import { createSkillGathering, type GatheredSkills } from "./gather";
import { skillNotice } from "./notice";
import { createSkillProjections } from "./projection";
import { resolveSkillReferences } from "./references";
import { evaluateProjectedSkills, type RunSkillSnapshot } from "./snapshot";

interface OfferedSkillsPorts extends Pick<Skills, "skillSetOf" | "stateOf" | "runtimeFolderOf"> {
  /** How the tools of one of the person's servers are called in front. */
  callableServerName(name: string): string;
}

export interface TurnToEquip {
  sessionId: string;
  workspaceSlug: string | undefined;
  runtime: AgentRuntime;
  policy: AgentPresetPolicy;
  /** Beside those that every runtime has. */
  toolNames: readonly string[];
}

interface RoutedMessage {
  /** For the person: what they have named, and the agent does not get. */
  notice?: string | undefined;
  /**
   * Stands in front of the message; empty when there is nothing to say. A text that the conversation holds does not
   * come again, as long as the runtime remembers the conversation.
   */
  promptFor(isRemembered: boolean): Promise<string>;
}

export interface TurnSkills {
  /** For the system prompt of a runtime that offers no Skills by itself. */
  catalog: string;
  /** For one that does. */
  plugin?: AgentQueryRequest["skills"];
  route(message: string, mentionedSkills?: readonly string[]): Promise<RoutedMessage>;
}

export interface OfferedSkills {
  forTurn(turn: TurnToEquip): Promise<TurnSkills>;
  /** The runtime has forgotten a part of the conversation, perhaps that in which a Skill came. */
  forgetTexts(sessionId: string): void;
  /** Hears when a conversation is summed up. The texts of its Skills go with what was said. */
  companion: TurnCompanion;
}

/** On every runtime, under these names. */
const BASIC_TOOLS = ["Read", "Write", "Edit", "Glob", "Grep", "Bash", "AskUserQuestion"];

interface Offer {
  snapshot: RunSkillSnapshot;
  /** Where the copies lie that the turn reads; undefined when it has none. */
  folder?: string;
  catalog: string;
}

interface RunningTurn {
  /** Asked when it began. */
  state?: Promise<string | undefined> | undefined;
  skills?: GatheredSkills;
}

export function createOfferedSkills(ports: OfferedSkillsPorts): OfferedSkills {
  const { runtimeFolderOf, callableServerName } = ports;
  const gathering = createSkillGathering(ports);
  const projections = createSkillProjections();
  /** The last offer of those that were gathered, and to whom it was made. */
  const offers = new WeakMap<GatheredSkills, { to: string; offer: Offer }>();

  /** Of each session, the files of Skills whose text its conversation holds. */
  const heldIn = new Map<string, ReadonlySet<string>>();
  /** By session, of the turns that run. */
  const turns = new Map<string, RunningTurn>();

  async function offerOf({ sessionId, workspaceSlug, policy, toolNames }: TurnToEquip): Promise<Offer> {
    if (!workspaceSlug) return NOTHING;
    const turn = turns.get(sessionId) ?? {};
    const { state } = turn;
    // The turn may go on for days, and be equipped again.
    turn.state = undefined;
    const skills = await gathering.gather(workspaceSlug, state);
    turn.skills = skills;

    const to = JSON.stringify([policy, toolNames]);
    const last = offers.get(skills);
    if (last?.to === to && (!last.offer.folder || (await projections.isThere(last.offer.folder)))) return last.offer;
    const offer = await makeOffer(workspaceSlug, skills, { policy, toolNames });
    offers.set(skills, { to, offer });
    return offer;
  }

  async function makeOffer(
    workspaceSlug: string,
    gathered: GatheredSkills,
    { policy, toolNames }: Pick<TurnToEquip, "policy" | "toolNames">,
  ): Promise<Offer> {
    const found = evaluateProjectedSkills(
      gathered.map(({ facts }) => facts),
      { policy, toolNames: [...BASIC_TOOLS, ...toolNames], callableServerName },
    );
    const allowed = found.skills.flatMap((skill, place) => (skill.blocked ? [] : { skill, ...gathered[place]! }));
    if (allowed.length === 0) return { snapshot: found, catalog: "" };
    const folder = await projections.ensure(runtimeFolderOf(workspaceSlug), allowed);
    const rootPath = join(folder, "skills");
    const skills = found.skills.map((skill) => ({
      ...skill,
      rootPath,
      filePath: join(rootPath, skill.slug, "SKILL.md"),
    }));
    const snapshot = { ...found, skills };
    return { snapshot, folder, catalog: buildSkillCatalogXml(snapshot) };
  }

  return {
    async forTurn(turn) {
      let failure: string | undefined;
      const { snapshot, folder, catalog } = await offerOf(turn).catch((error: unknown) => {
        console.error("[Agent Runtime] Skill 目录构建失败，本轮不注入 catalog:", error);
        failure = `这一轮没有加载任何 Skill：${(error as Error).message}`;
        return NOTHING;
      });
      const isNative = AGENT_RUNTIMES[turn.runtime].offersSkills;
      return {
        catalog: isNative ? "" : catalog,
        plugin: isNative && folder ? { pluginPath: folder, slugs: snapshot.allowedSlugs } : undefined,
        async route(message, mentionedSkills) {
          const userMessage = requestIn(message);
          const resolve = (held: ReadonlySet<string>) =>
            resolveSkillReferences(snapshot, { userMessage, mentionedSkills, held });
          const before = heldIn.get(turn.sessionId) ?? NONE;
          const routed = await resolve(before);
          const { prompt, selected, hints, diagnostics } = routed;
          if (prompt) console.info(`[Skill 路由] ${JSON.stringify({ selected, hints, diagnostics })}`);
          return {
            notice: failure ?? skillNotice(diagnostics, snapshot),
            async promptFor(isRemembered) {
              const { prompt, bodies } = isRemembered || before.size === 0 ? routed : await resolve(NONE);
              const others = isRemembered ? heldIn.get(turn.sessionId) : undefined;
              heldIn.set(turn.sessionId, new Set([...(others ?? []), ...bodies]));
              return prompt;
            },
          };
        },
      };
    },
    forgetTexts: (sessionId) => void heldIn.delete(sessionId),
    companion: {
      name: "Skill 正文",
      begin({ session, folders }) {
        const { slug } = folders.workspace;
        const turn: RunningTurn = { state: gathering.stateFor(slug) };
        turns.set(session.id, turn);
        return {
          hear(message) {
            if (message.type === "system" && message.subtype === "compact_boundary") heldIn.delete(session.id);
          },
          end() {
            turns.delete(session.id);
            if (turn.skills) void gathering.keep(slug, turn.skills).catch(logFailedKeeping);
          },
        };
      },
    },
  };
}

/** What was quoted, or printed by a command, is what the request is about; and who sent it says nothing of the task. */
const requestIn = (message: string) =>
  parseQuotedFileBlocks(
    message
      .replace(/^<riziro_task_origin>[^]*?<\/riziro_task_origin>/, "")
      .replace(/<task_output>[^]*?<\/task_output>/g, ""),
  ).text;

const NONE: ReadonlySet<string> = new Set();
const NOTHING: Offer = { snapshot: { skills: [], allowedSlugs: [] }, catalog: "" };
const logFailedKeeping = (error: unknown) => console.warn("[Skill] 无法提前查看下一轮的 Skill:", error);
