/*
 * Puts a text into a field in the way that its kind allows, then reads the field back to see
 * whether it took. Text fields and drawn editors are typed into first; a text field that does not
 * hold the text afterwards is written by the page itself. Sliders are moved with keys, and choices
 * are only written. The answer is true only when that write had to stand in for typing, so a
 * choice gives false.
 */
import { pause } from "../page/limits";
import type { ClickPorts } from "./click";
import { highlight } from "./highlight";
import { keyNamed, pressKey } from "./keys";
import { isGone, type ElementRef } from "./references";

/** The browser hears of a new focus with the next frame of the page, and drops a text that comes before. */
const FOCUS_MS = 40;
const SELECT_ALL = { key: "a", code: "KeyA", windowsVirtualKeyCode: 65 };
const META = 4;
const CONTROL = 2;
const TAKING_OVER_MS = 200;
/**
 * Each step sends two key events, so a slider gets at most 2,000 at once in its second push.
 */
const MOST_STEPS = 1000;

export const lengthOf = (text: string): number => [...text].length;

export async function fillElement(
  target: ElementRef,
  text: string,
  { page, references, signal }: Omit<ClickPorts, "isLoading">,
): Promise<boolean> {
  const assertCurrent = references.guard(signal);
  const inElement = page.visitElement(target, signal);
  highlight(page, target);

  // The focus is requested for every kind, though checked only for those that are typed into. A
  // slider needs it as well, since its keys go to whatever has the focus.
  const [kind, hasFocus] = await Promise.all([inElement("fieldKind"), inElement("focus")]);
  assertCurrent();
  if (!kind) throw isGone(target);
  if (kind === "none") throw new Error("目标字段已不可编辑，请重新观察页面后重试。");
  if (kind === "text" || kind === "drawing") {
    if (!hasFocus) throw new Error("无法聚焦目标字段，请重新观察页面后重试。");
    await pause(FOCUS_MS, signal);
    const { send } = page.commands({ signal });
    const modifiers = process.platform === "darwin" ? META : CONTROL;
    // The page gets them in this order.
    await Promise.all([
      send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...SELECT_ALL, modifiers, commands: ["selectAll"] }),
      send("Input.dispatchKeyEvent", { type: "keyUp", ...SELECT_ALL, modifiers }),
      send("Input.insertText", { text }),
    ]);
    assertCurrent();
    // Some editors take the text over a moment later.
    for (const begun = performance.now(); performance.now() - begun <= TAKING_OVER_MS; await pause(25, signal)) {
      // Looks at least once, then about every 25 ms for 200 ms, and leaves as soon as the text is
      // there.
      if (await inElement("holds", text)) return false;
    }
  }

  const isRefused = () =>
    new Error(
      `输入未完全生效：目标字段没有接受这 ${lengthOf(text)} 个字符（已脱敏）。已尝试回写，请重新观察页面后重试。`,
    );
  // A drawn editor has no value that could be written from outside, so failed typing is final.
  if (kind === "drawing") throw isRefused();
  if (kind === "slider") return pushSlider(target, text, { page, signal });
  const written = await inElement("write", text);
  assertCurrent();
  if (!written) throw isGone(target);
  if (!written.ok) throw new Error(written.error);
  if (kind === "choice") return false;
  if (await inElement("holds", text)) return true;
  throw isRefused();
}

/** People push the sliders that pages draw by themselves with the pointer or with keys, and only keys are exact. */
async function pushSlider(
  target: ElementRef,
  text: string,
  { page, signal }: Pick<ClickPorts, "page" | "signal">,
): Promise<boolean> {
  const wanted = Number(text);
  const commands = page.commands({ signal });
  // NaN equals no number, so a slider that cannot be read never counts as having arrived.
  const read = async () => (await page.visitElement(target, signal)("sliderValue")) ?? NaN;
  async function push(steps: number): Promise<number> {
    const key = keyNamed(steps > 0 ? "ArrowRight" : "ArrowLeft");
    await Promise.all(Array.from({ length: Math.abs(steps) }, () => pressKey(key, commands)));
    await pause(50, signal);
    return read();
  }
  const begun = await read();
  if (begun === wanted) return false;
  const direction = wanted > begun ? 1 : -1;
  // The first push measures the size of a step. From 10 towards 50, one key that reaches 15 shows
  // steps of 5, so (50 - 15) / 5 = 7 more follow. If the slider does not move, the division gives
  // Infinity, no second push is made and the error below tells where it stands.
  const next = await push(direction);
  const steps = Math.round((wanted - next) / Math.abs(next - begun));
  const reached = Math.abs(steps) <= MOST_STEPS && steps !== 0 ? await push(steps) : next;
  if (reached === wanted) return false;
  throw new Error(`滑块没有停在 ${text}，现在是 ${reached}。请写它能取到的数值。`);
}
