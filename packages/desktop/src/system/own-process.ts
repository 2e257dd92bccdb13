/**
 * Functions of the system that wait for a person, or bring foreign code along, such as what other programs have hung into
 * its dialogs. Neither the wait nor a fault there may reach the host.
 */
import { createRequire } from "node:module";
import { homedir } from "node:os";
import { textOf, type Standalone } from "@riziro/shared";
import type * as Koffi from "koffi";
import { runProcess, type ProcessResult } from "../processes";

interface OwnProgram<Tools, Request> {
  tools: Standalone<(koffi: typeof Koffi) => Tools>;
  answer: Standalone<(tools: Tools, request: Request) => unknown>;
  request: Request;
}

/** Runs the text of a function in another process, which writes its answer as JSON. */
export function runInOwnProcess<Tools, Request>(
  { tools, answer, request }: OwnProgram<Tools, Request>,
  options: Parameters<typeof runProcess>[2],
): Promise<ProcessResult> {
  const koffi = JSON.stringify(createRequire(import.meta.url).resolve("koffi"));
  const program = `const answer = ${textOf(answer)}(${textOf(tools)}(require(${koffi})), JSON.parse(fs.readFileSync(0, "utf8")));
    fs.writeSync(1, JSON.stringify(answer ?? null));
    process.exit();`;
  // A chooser offers its working folder as a place, and what is opened there holds it.
  const place = { cwd: homedir(), input: JSON.stringify(request) };
  return runProcess(process.execPath, ["--eval", program], { ...options, ...place });
}
