import { nameSome } from "@riziro/shared";
import type {
  RewindMode,
  RewindPlan,
  RewindPlanItem,
  RewindRecoverySummary,
  RewindResult,
  RewindTarget,
} from "@riziro/shared/messages";
import { withIncluded } from "@riziro/shared/sessions";
import type { AgentMessage } from "@riziro/shared/waiting-messages";
import { atom } from "jotai";
import { legibleName } from "../../../lib/paths";

/** What the person has asked for. */
export interface RewindOrder {
  intent: "rewind" | "edit-resend" | "retry";
  target: RewindTarget;
  /** Sent when the conversation has been taken back. */
  resend?: AgentMessage;
  /** The part of it that the person has just written. */
  draft?: string;
  mode?: RewindMode;
}

/** A rewind from the moment that it has a plan. */
export interface Rewinding {
  order: RewindOrder;
  plan: RewindPlan;
  /** Why the files cannot go back. */
  filesRefusal?: string | undefined;
  /** What the rewind can do to files, also while the person has chosen to leave them. */
  files: readonly RewindPlanItem[];
  /** The files whose doubtful changes are ticked, once the person has changed that. The host hears when they confirm. */
  includedIds?: ReadonlySet<string> | undefined;
  work?: "checking" | "rewinding" | undefined;
  /** The plan is not the one that the person had agreed to. */
  isRenewed?: boolean;
  error?: string | undefined;
  result?: RewindResult;
}

/** What the dialog says will become of each file. */
export const shownFilesOf = ({ plan, includedIds }: Rewinding) =>
  plan.files && includedIds ? withIncluded(plan.files, includedIds) : plan.files;

/** Besides the files, something goes back in the person's repositories. */
export const changesGit = ({ openOperations, stashes }: RewindPlan) =>
  Boolean(openOperations?.length || stashes?.length);

/** Files as a sentence names them. */
export const filesInWords = (paths: readonly string[]): string =>
  nameSome(
    paths.map((path) => `“${legibleName(path)}”`),
    "个文件",
  );

function createState() {
  return {
    dialog: atom<Rewinding | null>(null),
    editedUuid: atom<string | undefined>(undefined),
    /** The words in the editors, by prompt. They outlive these, which leave the page with their tab. */
    editedTexts: atom<ReadonlyMap<string, string>>(new Map()),
    /** The newest first. */
    records: atom<readonly RewindRecoverySummary[]>([]),
    /** The record whose line above the composer has been closed. */
    dismissedId: atom<string | undefined>(undefined),
    isAsking: atom(false),
  };
}

const states = new Map<string, ReturnType<typeof createState>>();

export function rewindStateOf(sessionId: string) {
  let state = states.get(sessionId);
  if (!state) states.set(sessionId, (state = createState()));
  return state;
}
