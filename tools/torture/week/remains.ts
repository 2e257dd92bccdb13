/** What can be found of the week's work: texts, damaged files, and what nobody needs any more. */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentMessage } from "@riziro/shared/waiting-messages";
import type { Computer } from "./computer";
import type { Found } from "./ledger";

export async function findTexts({ page, home, riziro }: Computer): Promise<Found> {
  const planned = await page.evaluate(async () => {
    const api = window.desktopAPI;
    const { live, history } = await api.getGoalOverview();
    const titles = (items: readonly { title: string }[]) => items.map(({ title }) => title);
    return {
      todo: titles(await api.listTodos()),
      event: titles(await api.listCalendarEvents()),
      goal: [...live, ...history].map(({ goal }) => goal.goal),
    };
  });
  // First: a message goes from here to the log.
  const waiting = filesIn(riziro.root, /^drafts\/waiting-messages\/[^/]+\.json$/).flatMap(waitingIn);
  const agentLogs = filesIn(riziro.root, /^agent-sessions\/[^/]+\.jsonl$/);
  const projectLogs = filesIn(path.join(home, "project/.riziro"), /^sessions\/[^/]+\/messages\.jsonl$/);
  const logged = [...agentLogs, ...projectLogs].flatMap((file) => linesOf<SDKMessage>(file));
  // A sudden end can leave one in both places, and it is sent once all the same.
  const ids = new Set(logged.map(({ uuid }) => uuid));
  const chatLogs = filesIn(riziro.root, /^conversations\/[^/]+\.jsonl$/);
  return {
    ...planned,
    agent: [...logged.flatMap(textOfPerson), ...waiting.flatMap(({ id, text }) => (ids.has(id) ? [] : text))],
    chat: chatLogs.flatMap((file) =>
      linesOf<{ role: string; content: string }>(file).flatMap(({ role, content }) =>
        role === "user" ? [content] : [],
      ),
    ),
  };
}

/** None when the last of them has just been sent. */
function waitingIn(file: string): readonly AgentMessage[] {
  try {
    const [, { messages }] = JSON.parse(readFileSync(file, "utf8")) as [string, { messages: readonly AgentMessage[] }];
    return messages;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return [];
    throw error;
  }
}

function textOfPerson(message: SDKMessage): string[] {
  if (message.type !== "user") return [];
  const { content } = message.message as { content: string | { type: string; text?: string }[] };
  if (typeof content === "string") return [content];
  return content.flatMap(({ text }) => text ?? []);
}

/** Files of the person's that cannot be read to their end. Nothing may be running. */
export function damagedFiles({ riziro }: Computer): string[] {
  return filesIn(riziro.root, /\.(json|jsonl|db)$/)
    .filter((file) => !file.includes("/application/browser/"))
    .flatMap((file) => {
      try {
        if (file.endsWith(".jsonl")) linesOf(file);
        else if (file.endsWith(".json")) JSON.parse(readFileSync(file, "utf8"));
        else checkDatabase(file);
        return [];
      } catch (error) {
        return [`${path.relative(riziro.root, file)}：${String(error)}`];
      }
    });
}

function checkDatabase(file: string): void {
  const database = new DatabaseSync(file, { readOnly: true });
  const { integrity_check } = database.prepare("PRAGMA integrity_check").get()!;
  database.close();
  if (integrity_check !== "ok") throw new Error(String(integrity_check));
}

/** What was made on the way to something else, and is of no use to anybody. Nothing may be running. */
export const leftOverFiles = ({ home, temporary }: Computer): string[] => [
  ...filesIn(home, /\.(tmp|lock|partial)\b|\.tmp-/).filter((file) => !file.includes("/application/browser/")),
  ...filesIn(temporary, /./),
];

const linesOf = <Line>(file: string): Line[] =>
  readFileSync(file, "utf8")
    .split("\n")
    .filter(Boolean)
    .map((line) => JSON.parse(line) as Line);

function filesIn(folder: string, pattern: RegExp): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.join(entry.parentPath, entry.name))
    .filter((file) => pattern.test(path.relative(folder, file).split(path.sep).join("/")));
}
