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

interface LoginProgram extends ProcessPlace {
  command: string;
  args: readonly string[];
  /** What its address is for, when that is not the login itself. */
  about?: string;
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
    /** What has to be there first is prepared as a part of it, and can be cancelled too. Several programs follow one another. */
    async start(prepare: () => Promise<LoginProgram | readonly LoginProgram[]>): Promise<LarkLoginStart> {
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
      /** False when somebody has cancelled it. */
      async function run(programs: readonly LoginProgram[]): Promise<boolean> {
        const [{ command, args, about, ...place }, ...later] = programs as [LoginProgram];
        let output = "";
        function hear(chunk: Buffer): void {
          output = (output + chunk.toString()).slice(-100_000);
          const address = addressIn(output);
          if (current !== mine || !address || address === mine.address) return;
          mine.address = address;
          tell({ type: "url", authorizationUrl: address, message: about ?? texts.address });
        }
        const program = await startProcess(command, args, place);
        mine.program = program;
        if (current !== mine) {
          void program.stop();
          return false;
        }
        program.stdin.end();
        program.stdout.on("data", hear);
        program.stderr.on("data", hear);
        clearTimeout(mine.timer);
        mine.timer = setTimeout(() => end({ type: "failed", message: texts.tooLate }), timeLimitMs);
        void program.exited.then(({ exitCode }) => {
          if (exitCode !== 0) return end({ type: "failed", message: texts.failed });
          if (current !== mine) return undefined;
          if (later.length === 0) return end({ type: "completed", message: texts.completed });
          return run(later).catch(() => end({ type: "failed", message: texts.notStarted }));
        });
        return true;
      }
      try {
        const programs = [await prepare()].flat();
        if (current !== mine || !(await run(programs))) return cancelled;
      } catch (error) {
        if (current === mine) cancel();
        return { started: false, message: cleaned(String((error as Error).message)) || texts.notStarted };
      }
      return { started: true, ...(mine.address && { authorizationUrl: mine.address }), message: texts.started };
    },
  };
}
