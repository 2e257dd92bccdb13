import { existsSync, mkdirSync } from "node:fs";
import { copyFile, rm } from "node:fs/promises";
import path from "node:path";
import type { BashOperations, BashToolDetails } from "@earendil-works/pi-coding-agent";
import { backgroundFields, type AgentQueryRequest } from "@riziro/agent-core/contract";
import type { Shell } from "@riziro/agent-core/shell";
import * as z from "zod";
import type { PiLibrary } from "../library/load";
import { fromLibrary, textResult, type PiTool, type PiToolResult } from "./definition";

const bashInput = backgroundFields.extend({ command: z.string() });

interface BashPlace extends Pick<AgentQueryRequest, "commands"> {
  pi: PiLibrary;
  cwd: string;
  shell: Shell;
  /** For output that is too long for the model. It goes with the session. */
  outputFolder: string;
}

const MOST_KEPT_BYTES = 64 * 1024 * 1024;
const TAIL_BYTES = 64 * 1024;

/** The library writes all that it gets into a file, and a command may never stop talking. Its last words are kept. */
export function limitOutput(pass: (piece: Buffer) => void, mostBytes = MOST_KEPT_BYTES) {
  let passed = 0;
  let held = 0;
  let tail = Buffer.alloc(0);
  return {
    take(this: void, piece: Buffer): void {
      if (passed < mostBytes) {
        passed += piece.length;
        return pass(piece);
      }
      held += piece.length;
      tail = Buffer.concat([tail, piece]).subarray(-TAIL_BYTES);
    },
    end(this: void): void {
      if (held > tail.length) pass(Buffer.from(`\n[${held - tail.length} bytes of output were dropped here]\n`));
      if (held > 0) pass(tail);
    },
  };
}

/** The parameters are the same in every turn, so that what is made of them is made once. */
let parameters: PiTool["parameters"] | undefined;

function withBackground(own: PiTool["parameters"]): PiTool["parameters"] {
  const { properties } = own as { properties: object };
  return { ...own, properties: { ...properties, ...z.toJSONSchema(backgroundFields).properties } };
}

/** The library collects and shortens the output; the command itself runs in our shell, with our variables. */
export function createBashTool({ pi, cwd, shell, outputFolder, commands }: BashPlace): PiTool {
  const operationsOf = (toolUseId: string, intent?: string): BashOperations => ({
    async exec(command, folder, { onData, signal, timeout }) {
      const timeoutMs = timeout === undefined ? undefined : timeout * 1000;
      const output = limitOutput(onData);
      const end = await shell.runCommand(command, {
        cwd: folder,
        signal,
        timeoutMs,
        onStdout: output.take,
        onStderr: output.take,
        watch: (started) => commands.watch({ ...started, command, intent }, toolUseId),
      });
      output.end();
      // The library knows these two by their words.
      if (end.aborted) throw new Error("aborted");
      if (end.timedOut) throw new Error(`timeout:${timeout}`);
      return { exitCode: end.exitCode };
    },
  });
  const toolFor = (toolUseId: string, intent?: string) =>
    fromLibrary(
      pi.createBashToolDefinition(cwd, {
        operations: operationsOf(toolUseId, intent),
        exposeSessionEnvironment: false,
      }),
    );
  const own = toolFor("");
  return {
    ...own,
    parameters: (parameters ??= withBackground(own.parameters)),
    async execute(id, input, signal, onUpdate, context) {
      const asked = bashInput.parse(input);
      if (asked.run_in_background) return textResult(await commands.startInBackground(asked, id));
      const tool = toolFor(id, asked.description);
      // Taken from the details, never from the text: a command can print any path.
      let file: string | undefined;
      const note = ({ details }: PiToolResult) =>
        (file = (details as BashToolDetails | undefined)?.fullOutputPath ?? file);
      const onProgress = (progress: PiToolResult) => {
        note(progress);
        onUpdate?.(progress);
      };
      const result = await tool.execute(id, input, signal, onProgress, context).catch(async (cause: unknown) => {
        if (!file || !(cause instanceof Error)) throw cause;
        throw new Error((await takeOverOutput(file, outputFolder))(cause.message), { cause });
      });
      note(result);
      const reword = file ? await takeOverOutput(file, outputFolder) : (text: string) => text;
      const content = result.content.map((part) =>
        part.type === "text" ? { ...part, text: reword(part.text) } : part,
      );
      // The details would hold the output a second time.
      return { ...result, content, details: undefined };
    },
  };
}

/** The library leaves it in the system's temporary folder for ever. Answers how to mend a text that names it there. */
async function takeOverOutput(file: string, folder: string): Promise<(text: string) => string> {
  let place = path.join(folder, path.basename(file));
  try {
    // The folder is not made with its parents: they may be a project that has gone.
    if (!existsSync(folder)) mkdirSync(folder, 0o700);
    // With its mode, which lets only the owner read. The two folders are often on different disks.
    await copyFile(file, place);
  } catch (error) {
    place = `could not be saved (${(error as Error).message})`;
  }
  await rm(file, { force: true }).catch(() => {});
  return (text) => text.replaceAll(file, () => place);
}
