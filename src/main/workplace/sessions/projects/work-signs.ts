/**
 * A project's folder may be open in several installations: in two homes of one computer, or on two that a sync program
 * joins. Beside the log of a session that works lies a sign with who and until when. It is renewed while the turn runs,
 * so one that a crash or a sync program leaves behind soon says nothing any more.
 */
import { createHash } from "node:crypto";
import { rmSync } from "node:fs";
import { hostname } from "node:os";
import { atomicWriteFileSync, readPlainFileSync } from "@riziro/storage/files";
import { isProcessAlive } from "@riziro/storage/process-life";
import * as z from "zod";
import type { SessionPlace } from "../interface";
import type { LogFiles } from "../log-files";

const storedSign = z.object({
  token: z.string(),
  pid: z.int().positive(),
  host: z.string().max(255),
  until: z.number(),
});

/** Sync programs take their time. */
const VALID_MS = 3 * 60_000;
const RENEWED_MS = 60_000;
const LARGEST_BYTES = 10_000;

export function createWorkSigns(logFiles: Pick<LogFiles, "projectOf" | "logOf">, root: string) {
  /** The same after a restart: what this installation has left behind is its own. */
  const token = createHash("sha256").update(`${hostname()}\n${root}`).digest("hex");
  const signOf = (place: SessionPlace) => (logFiles.projectOf(place) ? `${logFiles.logOf(place)}.at-work` : undefined);

  return {
    /** Whose agent works in the session, unless it is ours. */
    workerElsewhere(place: SessionPlace): string | undefined {
      try {
        const path = signOf(place);
        if (!path) return undefined;
        const { pid, host, until, ...sign } = storedSign.parse(
          JSON.parse(readPlainFileSync(path, LARGEST_BYTES).toString()),
        );
        const restMs = until - Date.now();
        // With a clock that is wrong by more, it could keep everybody out for days.
        const isValid = restMs > 0 && restMs < 2 * VALID_MS;
        const wasKilled = host === hostname() && !isProcessAlive(pid);
        return isValid && !wasKilled && sign.token !== token
          ? host.replace(/[\p{Cc}\p{Bidi_Control}]+/gu, "")
          : undefined;
      } catch {
        return undefined; // There is none, or its project is away.
      }
    },

    /** Until the returned operation is called. */
    showWork(place: SessionPlace): () => void {
      function renew(): void {
        try {
          const path = signOf(place);
          const sign = { token, pid: process.pid, host: hostname(), until: Date.now() + VALID_MS };
          const text = JSON.stringify(sign satisfies z.infer<typeof storedSign>);
          // What a clone has put there is replaced, and no link in it followed.
          if (path) atomicWriteFileSync(path, text, 0o644, { isFlushed: false });
        } catch (error) {
          console.warn(`[Agent 会话] 无法标明会话正在这里运行 (${place.id}):`, (error as Error).message);
        }
      }
      renew();
      const timer = setInterval(renew, RENEWED_MS).unref();
      return () => {
        clearInterval(timer);
        try {
          const path = signOf(place);
          if (path) rmSync(path, { force: true });
        } catch {
          // With its project away, it soon says nothing any more.
        }
      };
    },
  };
}
