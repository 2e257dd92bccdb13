/** A login that a program leads, while the person agrees in their browser. One at a time. */
import { startProcess, type OwnedProcess, type ProcessPlace } from "@riziro/desktop/processes";
import type { LarkLoginEvent, LarkLoginStart } from "@riziro/shared/messages";
import { cleaned } from "./printed";

interface LoginParts {
  timeLimitMs: number;
  tell(event: LarkLoginEvent): void;
  /** The address at which the person agrees, once it is there. */
  addressIn(output: string): string | undefined;
  texts: Record<"running" | "started" | "address" | "completed" | "failed" | "notStarted" | "tooLate", string>;
}

interface RunningLogin {
  address?: string;
  program?: OwnedProcess;
  timer?: NodeJS.Timeout;
}

export interface LoginProgram extends ProcessPlace {
  command: string;
  args: readonly string[];
}

/** Whoever has cancelled it knows that. */
const cancelled: LarkLoginStart = { started: false, message: "" };

export function createLogin({ timeLimitMs, tell, addressIn, texts }: LoginParts) {
  /** The latest one. What an earlier one still brings is nobody's business. */
  let current: RunningLogin | undefined;

  function cancel(): void {
    const ending = current;
    current = undefined;
    clearTimeout(ending?.timer);
    void ending?.program?.stop();
  }

  return {
    cancel,
    /** What has to be there first is prepared as a part of it, and can be cancelled too. */
    async start(prepare: () => Promise<LoginProgram>): Promise<LarkLoginStart> {
      if (current)
        return {
          started: false,
          message: texts.running,
          ...(current.address && { authorizationUrl: current.address }),
        };
      const mine: RunningLogin = (current = {});
      function end(event: LarkLoginEvent): void {
        if (current !== mine) return;
        cancel();
        tell(event);
      }
      let output = "";
      function hear(chunk: Buffer): void {
        output = (output + chunk.toString()).slice(-100_000);
        const address = addressIn(output);
        if (current !== mine || !address || address === mine.address) return;
        mine.address = address;
        tell({ type: "url", authorizationUrl: address, message: texts.address });
      }
      try {
        const { command, args, ...place } = await prepare();
        if (current !== mine) return cancelled;
        const program = await startProcess(command, args, place);
        mine.program = program;
        if (current !== mine) {
          void program.stop();
          return cancelled;
        }
        program.stdin.end();
        program.stdout.on("data", hear);
        program.stderr.on("data", hear);
        mine.timer = setTimeout(() => end({ type: "failed", message: texts.tooLate }), timeLimitMs);
        void program.exited.then(({ exitCode }) =>
          end(
            exitCode === 0
              ? { type: "completed", message: texts.completed }
              : { type: "failed", message: texts.failed },
          ),
        );
      } catch (error) {
        if (current === mine) cancel();
        return { started: false, message: cleaned(String((error as Error).message)) || texts.notStarted };
      }
      return { started: true, ...(mine.address && { authorizationUrl: mine.address }), message: texts.started };
    },
  };
}
