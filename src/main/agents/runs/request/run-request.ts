/** What a turn is asked to do, and on whose behalf. */
import type { AgentJoinRequest, AgentSendRequest, RunInitiator, TaskReturnReference } from "@riziro/shared/messages";
import type { Actor, MessageProvenance } from "@riziro/shared/provenance";
import { IMAGE_ONLY_TURN_PROMPT } from "@riziro/shared/run-prompts";
import { readJoinRequest, readSendRequest } from "./inputs";

export interface TaskOrigin {
  actor: Actor;
  source?: MessageProvenance["source"];
}

interface TaskAuthorization {
  kind: "direct" | "policy" | "external" | "inherited";
  sourceRef?: { type: string; id: string };
}

/** Beyond what a page may send, this is for the host's own callers. */
export interface RunRequest extends AgentSendRequest {
  /** What the turn does and may do goes by this; the rest is noted of it. */
  initiator?: RunInitiator;
  taskOrigin?: TaskOrigin;
  taskAuthorization?: TaskAuthorization;
  taskId?: string;
  /** A trigger that has a run already is never run again. */
  triggerId?: string;
  messageAuthor?: Actor;
  /** The model reads this, while `userMessage` is what is stored. */
  internalPrompt?: string;
  suppressUserMessagePersistence?: boolean;
  /** Which turn of the session's goal this is. */
  goalIteration?: number;
  /** The end of a background task: the conversation shows this line, and no message of a user. */
  taskNotice?: { taskId: string; text: string };
  /** Of the child sessions whose results the message brings. The conversation shows them in its place. */
  taskReturnReferences?: TaskReturnReference[] | undefined;
  /** The model can only answer in words. */
  withoutTools?: boolean;
  /** Nothing is changed, whatever the mode allows: not by the agent, nor by what is said to it during the turn. */
  readsOnly?: boolean;
  /** Whoever asked sees only the reply: the agent's questions belong in there. */
  asksInReply?: boolean;
}

export const isWord = ({ initiator, taskNotice, withoutTools, userMessage }: RunRequest): boolean =>
  (initiator === "user" || initiator === "external") &&
  !taskNotice &&
  !withoutTools &&
  userMessage.trim() !== "/compact";

/** As it was written. What a command has printed is nobody's word. */
export const writtenMessageOf = ({ taskNotice, rawUserMessage, userMessage }: RunRequest): string =>
  taskNotice ? "" : (rawUserMessage ?? userMessage);

const ONLY_PICTURES =
  /^\s*<attached_files>\n(?:- [^\n]+\.(?:png|jpe?g|gif|webp|bmp|svg|avif|heic|tiff?)\n)+<\/attached_files>\s*$/i;

/** As the model reads it. Pictures without a word are a task all the same. */
export const promptTextFor = ({ internalPrompt, userMessage }: RunRequest): string =>
  internalPrompt ?? (ONLY_PICTURES.test(userMessage) ? `${userMessage}\n\n${IMAGE_ONLY_TURN_PROMPT}` : userMessage);

/** Keeps the fields that a person may set, and no others: a page cannot pose as anybody else. */
export const requestOfPerson = (sent: AgentSendRequest): RunRequest => signedByPerson(readSendRequest(sent));
export const addedByPerson = (sent: AgentJoinRequest) => signedByPerson(readJoinRequest(sent));

function signedByPerson<Request extends AgentSendRequest>(request: Request): Request & RunRequest {
  const { uuid } = request;
  return {
    ...request,
    initiator: "user",
    taskOrigin: { actor: { type: "user" } },
    messageAuthor: { type: "user" },
    taskAuthorization: { kind: "direct", ...(uuid && { sourceRef: { type: "message", id: uuid } }) },
  };
}

const OWN_STARTERS = ["automation", "delegation", "goal"] as const;
const ACTOR_OF_STARTER: Record<(typeof OWN_STARTERS)[number], Actor> = {
  automation: { type: "automation" },
  delegation: { type: "agent" },
  goal: { type: "system", id: "goal" },
};

/** Completes who asked for a turn that no window asked for. `source` is the caller's name. */
export function applyHeadlessRequestProvenance(request: RunRequest, source?: string): RunRequest {
  const starter = OWN_STARTERS.find((name) => name === request.initiator || name === source);
  const initiator = request.initiator ?? starter ?? "external";
  if (request.taskOrigin) return { ...request, initiator };
  if (initiator === "user") return requestOfPerson(request);
  const actor: Actor = starter ? ACTOR_OF_STARTER[starter] : { type: "external", ...(source && { id: source }) };
  return {
    ...request,
    initiator,
    taskOrigin: { actor },
    messageAuthor: request.messageAuthor ?? actor,
    taskAuthorization: request.taskAuthorization ?? { kind: starter ? "policy" : "external" },
  };
}
