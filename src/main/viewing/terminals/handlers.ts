/*
 * Connects the terminal messages of a page to the given terminals, always passing on the window
 * that sent them, by which ownership is judged. Creating and typing fail with a sentence when the
 * data are unfit, whereas an unfit size or drawing notice is dropped without a word.
 */
import type { PageMessages } from "@riziro/desktop";
import { readThrough, type EveryField } from "@riziro/shared";
import type { TerminalRequest } from "@riziro/shared/messages";
import * as z from "zod";
import type { Terminals } from ".";

/**
 * One to 128 letters, digits, underscores or hyphens.
 */
const id = z.string().regex(/^[\w-]{1,128}$/);
const size = { cols: z.number(), rows: z.number() };
const terminalRequest = z.object({
  terminalId: id,
  sessionId: z.string().optional(),
  cwd: z.string().optional(),
  ...size,
} satisfies EveryField<TerminalRequest>);
/**
 * The limit counts UTF-16 units, not bytes.
 */
const inputRequest = z.object({ terminalId: id, data: z.string().max(65_536) });
const resizeRequest = z.object({ terminalId: id, ...size });
const drawnNotice = z.object({ terminalId: id, sequence: z.int().nullable() });

export function registerTerminalHandlers(messages: PageMessages, terminals: Terminals): void {
  messages.handle("terminal:create", ({ window }, sent) =>
    terminals.create(window, readThrough(terminalRequest, sent, "终端 ID 无效") as typeof sent),
  );
  messages.handle("terminal:input", ({ window }, sent) => {
    const { terminalId, data } = readThrough(inputRequest, sent, "终端输入无效或过长");
    terminals.write(window, terminalId, data);
  });
  messages.handle("terminal:resize", ({ window }, sent) => {
    const { success, data } = resizeRequest.safeParse(sent);
    if (success) terminals.resize(window, data.terminalId, data.cols, data.rows);
  });
  // The id goes on unchecked: one that is unknown or belongs to another window finds no terminal,
  // and nothing happens.
  messages.handle("terminal:kill", ({ window }, terminalId) => terminals.kill(window, terminalId));
  messages.handle("terminal:snapshot", ({ window }, terminalId) => terminals.snapshot(window, terminalId));
  messages.handle("terminal:busy", async ({ window }, sessionIds) => {
    // Without a list the question is about the asking window. An empty list still counts as a list
    // and matches no session.
    const place = sessionIds ? readThrough(z.array(z.string()), sessionIds, "会话 ID 无效") : window;
    const busy = await terminals.busy(place);
    // The process ids stay here; the page gets only the terminals' ids.
    return busy.map(({ terminalId }) => terminalId);
  });
  messages.handle("terminal:list", ({ window }) => terminals.list(window));
  messages.onNotice("terminal:drawn", ({ window }, sent) => {
    const { success, data } = drawnNotice.safeParse(sent);
    if (success) terminals.drawn(window, data.terminalId, data.sequence);
  });
}
