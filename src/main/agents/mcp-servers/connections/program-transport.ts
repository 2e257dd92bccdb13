/**
 * Speaks with a server over the input and output of a program. The library has such a transport too, but ends only the
 * program itself: behind `npx` or a script the server would live on.
 */
import type { ProcessScope } from "@riziro/agent-core/processes";
import type { OwnedProcess } from "@riziro/desktop/processes";
import { errorCode } from "@riziro/storage/files";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { JSONRPCMessage } from "@modelcontextprotocol/sdk/types.js";
import { McpFailure } from "./failure";
import { leaveTimeToOthers } from "./leave-time";
import type { McpLibrary } from "./library";
import { createMessageLines } from "./message-lines";

interface ServerProgram {
  command: string;
  args: readonly string[];
  env: Readonly<Record<string, string | undefined>>;
  cwd: string;
  /** What of its words may be repeated to people. */
  repeatable(words: string): string;
}

const LONGEST_LAST_WORDS = 300;
/** In messages. A server can ask without end, and never read an answer. */
const MOST_UNREAD = 5_000;

interface ProgramTransport extends Transport {
  readonly pid: number | undefined;
  /** Why the server cannot be spoken with, if the program has let that be seen. */
  failure(): McpFailure | undefined;
}

function missing(command: string, cause: Error): McpFailure {
  // Instructions give a whole line, and people paste it.
  const advice = /\s/.test(command) ? "这里只填程序本身，后面的内容写在“参数”里" : "请确认它已经安装，或者填写完整路径";
  return new McpFailure("command-missing", `找不到启动命令“${command}”。${advice}`, { cause });
}

export function createProgramTransport(
  program: ServerProgram,
  scope: ProcessScope,
  { deserializeMessage, serializeMessage }: Pick<McpLibrary, "deserializeMessage" | "serializeMessage">,
): ProgramTransport {
  const lines = createMessageLines((line) => {
    const message = deserializeMessage(line);
    transport.onmessage?.(message);
    return !("method" in message);
  });
  let child: OwnedProcess | undefined;
  let closing: Promise<void> | undefined;
  let lastWords = "";
  let unread = 0;
  let exit: string | undefined;

  const transport: ProgramTransport = {
    get pid() {
      return child?.pid;
    },
    async start() {
      const { command, args, env, cwd } = program;
      child = await scope.start(command, args, { env, cwd }).catch((error: Error) => {
        throw errorCode(error) === "ENOENT" ? missing(program.repeatable(command), error) : error;
      });
      const { stdout } = child;
      stdout.on("data", (chunk: Buffer) => {
        // What was printed before the end may still arrive, and would take the host's time from everybody.
        if (closing) return;
        stdout.pause();
        void leaveTimeToOthers(performance.now()).then(() => stdout.resume());
        try {
          lines.add(chunk);
        } catch (error) {
          transport.onerror?.(error as Error);
          void transport.close();
        }
      });
      child.stderr.on("data", (chunk: Buffer) => {
        // Before the cut, which could leave the end of a key.
        lastWords = program.repeatable(lastWords + chunk.toString()).slice(-LONGEST_LAST_WORDS * 12);
      });
      void child.exited.then(({ exitCode, signal }) => {
        if (!closing) exit = signal ? `信号 ${signal}` : `退出码 ${exitCode}`;
        void transport.close();
      });
    },
    send: (message: JSONRPCMessage) =>
      new Promise((resolve, reject) => {
        if (!child || closing) return reject(new Error("Not connected"));
        if (unread >= MOST_UNREAD) {
          void transport.close();
          return reject(new Error("It does not read what it is told"));
        }
        unread++;
        child.stdin.write(serializeMessage(message), (error) => {
          unread--;
          if (error) reject(error);
          else resolve();
        });
      }),
    close: () =>
      (closing ??= (async () => {
        child?.stdin.end();
        await scope.end();
        transport.onclose?.();
      })()),
    failure() {
      const said = lastWords.trim().split(/\r?\n/);
      // Node.js tells where it happened, and its own version, after what happened.
      const reason = said.findLast((line) => /^[\w.]*(Error|Exception)( \[\w+\])?: /.test(line));
      const words = reason?.slice(0, LONGEST_LAST_WORDS) ?? said.slice(-3).join(" ").slice(-LONGEST_LAST_WORDS);
      if (exit) return new McpFailure("unknown", `服务器程序退出了（${exit}）${words && `：${words}`}`);
      if (!lines.hasOnlyStrayed()) return undefined;
      return new McpFailure("protocol-incompatible", "这个程序输出的不是 MCP 消息。请检查命令和参数");
    },
  };
  return transport;
}
