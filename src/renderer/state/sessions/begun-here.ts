/**
 * Which sessions and conversations of Cores this desktop has begun. Colleagues work on the same Core, and an empty one belongs to
 * whoever began it: two people who write in the same one would read each other's first words, and so would the model.
 */
import { DEFAULT_CONVERSATION_TITLE } from "@riziro/shared/conversations";
import { nameWithOwner } from "@riziro/shared/core-target";
import { DEFAULT_AGENT_SESSION_TITLE, type AgentSessionRecord } from "@riziro/shared/sessions";

const STORAGE_KEY = "riziro-begun-on-cores";
/** Only the latest sessions are remembered: those before are hardly still empty. */
const MOST = 200;

function begun(): string[] {
  try {
    return JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "[]") as string[];
  } catch {
    return [];
  }
}

/** All windows of this desktop have them in the same place. */
export const isBegunHere = (id: string): boolean => begun().includes(id);

const NEW_TITLES = [DEFAULT_CONVERSATION_TITLE, DEFAULT_AGENT_SESSION_TITLE];

/** Nothing in it is anybody's to read, and a colleague is about to write there. */
export const isColleaguesEmpty = ({
  id,
  title,
  createdAt,
  updatedAt,
}: Pick<AgentSessionRecord, "id" | "title" | "createdAt" | "updatedAt">): boolean =>
  createdAt === updatedAt && NEW_TITLES.includes(title) && nameWithOwner(id) !== id && !isBegunHere(id);

export function noteBegunHere(id: string): void {
  const others = begun().filter((each) => each !== id);
  localStorage.setItem(STORAGE_KEY, JSON.stringify([...others, id].slice(-MOST)));
}
