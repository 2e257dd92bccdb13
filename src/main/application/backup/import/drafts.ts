/** What was written and not sent on another computer. It waits on the disk until a window has it in its own keeping. */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "@riziro/storage/files";
import type { PackedDrafts } from "@riziro/shared/messages";
import * as z from "zod";
import { DRAFTS } from "../package-names";
import type { BackupPorts } from "../ports";
import { readJson } from "./read-json";

const texts = z.record(z.string(), z.string().min(1)).catch({});
const schema = z.object({ chat: texts, agent: texts });

/** Comes before the sessions do: those that are here already have their own drafts, or had theirs sent. */
export async function restoreDrafts(
  { layout, sessions, conversations }: BackupPorts,
  folder: string,
): Promise<boolean> {
  const { data: packed } = schema.safeParse(await readJson(join(folder, DRAFTS)));
  if (!packed) return false;
  const here = new Set([...sessions.listSessions(true), ...conversations.listConversations(true)].map(({ id }) => id));
  const newIn = (drafts: Record<string, string>) => Object.entries(drafts).filter(([id]) => !here.has(id));
  const [chat, agent] = [newIn(packed.chat), newIn(packed.agent)];
  if (chat.length + agent.length === 0) return false;
  const waiting = await waitingDrafts(layout.importedDraftsPath);
  const drafts = {
    chat: { ...waiting?.chat, ...Object.fromEntries(chat) },
    agent: { ...waiting?.agent, ...Object.fromEntries(agent) },
  };
  await atomicWriteFile(layout.importedDraftsPath, JSON.stringify(drafts));
  return true;
}

export async function waitingDrafts(path: string): Promise<PackedDrafts | null> {
  return schema.safeParse(await readJson(path)).data ?? null;
}

export const forgetDrafts = (path: string): Promise<void> => rm(path, { force: true });
