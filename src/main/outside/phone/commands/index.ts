/** One command of a phone and its answer. It never throws: whatever is wrong with a command is its answer. */
import { asText, isRecord, messageOf } from "@riziro/shared";
import { cutLongText } from "../events/event-frame";
import type { PhonePorts } from "../ports";

export interface CommandContext {
  /** The phone's binding; none when it comes through the relay. */
  phone?: string | undefined;
  /** The last session that the phone has named. */
  activeSessionId?: string | undefined;
}

interface CommandResult {
  ok: boolean;
  error?: string;
  [data: string]: unknown;
}

export type Commands = ReturnType<typeof createCommands>;

const refusal = (error: string): CommandResult => ({ ok: false, error });
/** Some carry a mark for programs in front. */
function refusalOf(error: unknown): CommandResult {
  const text = messageOf(error);
  const [, code, words] = /^([A-Z][A-Z_]+): ([^]+)$/.exec(text) ?? [];
  return { ...refusal(words ?? text), ...(code && { code }) };
}

export function createCommands(ports: PhonePorts, hasSetGoing: (phone: string, sessionId: string) => void = () => {}) {
  /** All that a phone can do loads with the first command. */
  let loading: ReturnType<typeof loadTable> | undefined;
  const loadTable = async () => (await import("./table")).createCommandTable(ports);

  function conflictOf({ expectedRevision, sessionId }: Record<string, unknown>): CommandResult | undefined {
    if (expectedRevision === undefined) return undefined;
    if (!Number.isSafeInteger(expectedRevision)) return refusal("expectedRevision 必须是整数");
    const session = ports.sessions.getSession(String(sessionId));
    if (!session) return refusal("会话不存在");
    const actualRevision = session.revision ?? 0;
    if (actualRevision === expectedRevision) return undefined;
    const conflict = { code: "REVISION_CONFLICT", expectedRevision, actualRevision, sessionId };
    return { ...refusal("会话状态已更新，请刷新后重试"), conflict };
  }

  /** Gives the answer as text, because long texts are cut on the way. */
  return async function handle(sent: unknown, context: CommandContext, heading: object): Promise<string> {
    const write = (result: CommandResult, isWhole = false) =>
      JSON.stringify({ kind: "command_result", ...heading, ...result }, isWhole ? undefined : cutLongText);
    if (!isRecord(sent)) return write(refusal("无效的 JSON"));
    const type = asText(sent.type);
    if (typeof sent.sessionId === "string" && sent.sessionId) context.activeSessionId = sent.sessionId;
    const table = await (loading ??= loadTable());
    const row = Object.hasOwn(table, type) ? table[type]! : undefined;
    if (!row) return write(refusal("这台电脑不认识该命令，请更新 Riziro"));

    const access = isRecord(sent.access) ? sent.access.sessionId : undefined;
    const sessionOfFile = typeof access === "string" ? access : context.activeSessionId;
    const fields = row.ofLastSession && !sent.sessionId ? { ...sent, sessionId: sessionOfFile } : sent;
    const { success, data } = row.fields.safeParse(fields);
    if (!success) return write(refusal("命令的参数无效"));
    const isGuarded = row.changesSession && !(row.reinsIn && ports.runs.isRunning(String(sent.sessionId)));
    const conflict = isGuarded ? conflictOf(sent) : undefined;
    if (conflict) return write(conflict);
    try {
      const answer = await row.run(data as never);
      if (row.startsWork && context.phone) hasSetGoing(context.phone, String(sent.sessionId));
      return write({ ...(isRecord(answer) ? answer : {}), ok: true }, row.isWhole);
    } catch (error) {
      return write(refusalOf(error));
    }
  };
}
