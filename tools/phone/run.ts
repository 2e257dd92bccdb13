/** `npm run phone -- picture.png`: a phone in the terminal, which has seen the code in a picture of the screen. */
import { readFileSync } from "node:fs";
import { createInterface } from "node:readline";
import { atHome, connect, fromElsewhere, pair, type HeardEvent, type ScannedCode } from ".";
import { readPicture } from "./scan";

interface Choice {
  label: string;
  answer(): Promise<unknown>;
}
interface Request {
  sessionId: string;
  choices: ({ label: string } & Record<string, unknown>)[];
}
interface Requests {
  permissions: (Request & { description?: string; toolName?: string })[];
  plans: (Request & { plan?: string })[];
  questions: { sessionId: string; questions: { question: string; options: { label: string }[] }[] }[];
}

/**
 * The picture is read from index 3 of argv, so one argument besides node and the script has to
 * stand before it.
 */
const [picture] = process.argv.slice(3);
if (!picture) {
  console.log("用法：npm run phone -- 截图.png   （截图里要有“设置 → 远程连接”中的二维码，两分钟内有效）");
  process.exit(1);
}
const code = readPicture(readFileSync(picture));
const { place, pairing } = await enter(code);
let sessionId = "";
let choices: Choice[] = [];
/**
 * While connect is still waiting, `phone` has no value yet, and a request coming in would make
 * hear use it and throw. Events that arrive before this turns true are dropped.
 */
let isReady = false;
const phone = await connect(pairing, place, (event) => void (isReady && hear(event)));
isReady = true;
await showSessions();

const input = createInterface({ input: process.stdin });
// A command that fails is printed here, and the program goes on reading lines.
input.on("line", (line) => void obey(line.trim()).catch((error: Error) => console.log(`✗ ${error.message}`)));
input.on("close", () => process.exit(0));

/** At home first; from elsewhere when nobody answers there. */
async function enter(scanned: ScannedCode) {
  const places = [atHome(scanned), ...(scanned.p ? [fromElsewhere(scanned)] : [])];
  for (const place of places) {
    // A failed pairing is printed and leaves `pairing` undefined, so the loop goes on to the next
    // place; the error below is thrown only after the last one.
    const pairing = await pair(scanned, place, "终端里的手机").catch((error: Error) => console.log(error.message));
    if (pairing) return { place, pairing };
  }
  throw new Error("连不上这台电脑，或二维码已过期");
}

async function showSessions(): Promise<void> {
  const { sessions } = await phone.command<{ sessions: { id: string; title: string; active: boolean }[] }>(
    "list_sessions",
    { limit: 9 },
  );
  // Takes the first session only while none is chosen, so listing again keeps the choice. With no
  // sessions it stays empty.
  sessionId ||= sessions[0]?.id ?? "";
  choices = sessions.map(({ id, title, active }) => ({
    label: `${title}${active ? "（运行中）" : ""}${id === sessionId ? " ←" : ""}`,
    answer: async () => (sessionId = id),
  }));
  offer("会话（输入数字选择；直接输入文字就是发消息；/停 停止，/会话 回到这里）");
}

async function obey(line: string): Promise<void> {
  if (!line) return;
  // One digit picks: "3" gives choices[2]. "0", "12" or a digit beyond the list finds no choice
  // and goes out as a message.
  const choice = /^\d$/.test(line) ? choices[Number(line) - 1] : undefined;
  if (choice) {
    // Emptied before the answer is sent, so a digit typed twice does not answer twice; unless a
    // new list has come by then, the second one goes out as a message.
    choices = [];
    await choice.answer();
  } else if (line === "/会话") await showSessions();
  else if (line === "/停") await phone.command("stop_run", { sessionId });
  else await phone.command("send_message", { sessionId, text: line });
}

async function hear({ payload: { event, message } }: HeardEvent): Promise<void> {
  if (event?.type.endsWith("_request")) await showRequests();
  if (event?.type === "run_idle") console.log("—— 空闲 ——");
  if (message?.type !== "assistant" || message._partial) return;
  const { content } = message.message as { content: { type: string; text?: string; name?: string }[] };
  for (const { type, text, name } of content) {
    if (type === "text") console.log(text);
    if (type === "tool_use") console.log(`· ${name}`);
  }
}

async function showRequests(): Promise<void> {
  const { permissions, plans, questions } = await phone.command<Requests & Record<string, unknown>>("list_requests");
  // One request is shown at a time: a permission before a plan, a plan before a question. The
  // others wait until a later `_request` event leads here again. When nothing is open, the former
  // choices stay.
  const [permission, plan, question] = [permissions[0], plans[0], questions[0]];
  const asked = question?.questions[0];
  if (permission) {
    const say = (choice: object) => phone.command("answer_permission", { request: permission, ...choice });
    choices = permission.choices.map((choice) => ({ label: choice.label, answer: () => say(choice) }));
    offer(`需要确认：${permission.description ?? permission.toolName ?? ""}`);
  } else if (plan) {
    const say = (choice: object) => phone.command("answer_plan", { request: plan, ...choice });
    // The numbers run over what is left: with feedback second of three, the third is offered as 2,
    // and obey counts in the same shortened list.
    const known = plan.choices.filter(({ action }) => action !== "feedback");
    choices = known.map((choice) => ({ label: choice.label, answer: () => say(choice) }));
    offer(`计划：\n${plan.plan ?? ""}`);
  } else if (question && asked) {
    const say = (label: string) =>
      phone.command("answer_questions", { request: question, answers: { [asked.question]: label } });
    choices = asked.options.map(({ label }) => ({ label, answer: () => say(label) }));
    offer(asked.question);
  }
}

function offer(title: string): void {
  console.log(`\n${title}`);
  for (const [index, { label }] of choices.entries()) console.log(`  ${index + 1}  ${label}`);
}
