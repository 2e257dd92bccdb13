/** The program that runs the terminals' shells, so that neither their output nor a crash here touches the host. */
import type { TerminalRuntimeEvent, TerminalRuntimeRequest } from "@riziro/shared/terminal-runtime";
import { createTerminals } from "./terminals";

if (!process.send) {
  console.error("[TerminalRuntime] 没有通向主进程的通道");
  process.exit(1);
}

const post = (event: TerminalRuntimeEvent) => void process.send!(event, undefined, undefined, () => {});
const terminals = createTerminals(post);

async function shutdown(): Promise<void> {
  await terminals.endAll();
  if (process.connected)
    process.send!({ type: "terminal.stopped" } satisfies TerminalRuntimeEvent, () => process.exit(0));
  else process.exit(0);
}

process.on("message", (request: TerminalRuntimeRequest) => {
  if (request.type === "terminal.shutdown") void shutdown();
  else terminals.handleRequest(request);
});
// However the host ends, the channel closes.
process.on("disconnect", () => void shutdown());
for (const name of ["SIGTERM", "SIGINT", "SIGHUP"]) process.on(name, () => void shutdown());
post({ type: "terminal.ready", pid: process.pid });
