/*
 * Puts a text into a field of a page and checks that the field holds it. A text field is focused
 * and gets the text as input events, and if it does not hold it afterwards, the text is written
 * directly. Other editable kinds are written directly at once. True means that a text had to be
 * written directly and then held.
 */
import { highlight } from "./highlight";
import type { ClickPorts } from "./click";
import type { ElementRef } from "./references";

const SELECT_ALL = { key: "a", code: "KeyA", windowsVirtualKeyCode: 65 };
const META = 4;
const CONTROL = 2;

/**
 * Counts code points, so an emoji of two UTF-16 units is one character.
 */
export const lengthOf = (text: string): number => [...text].length;

export async function fillElement(
  target: ElementRef,
  text: string,
  { page, references, signal }: Omit<ClickPorts, "isLoading">,
): Promise<boolean> {
  const { frame, backendNodeId } = target;
  const assertCurrent = references.guard(signal);
  const inElement = page.visitElement(frame, signal);
  highlight(page, target);

  const [kind, hasFocus] = await Promise.all([
    inElement(backendNodeId, "fieldKind"),
    inElement(backendNodeId, "focus"),
  ]);
  // Checked after each wait, as the reference may have gone stale meanwhile.
  assertCurrent();
  if (kind === "none") throw new Error("目标字段已不可编辑，请重新观察页面后重试。");
  if (kind === "text") {
    if (!hasFocus) throw new Error("无法聚焦目标字段，请重新观察页面后重试。");
    const { send } = page.commands({ signal });
    const modifiers = process.platform === "darwin" ? META : CONTROL;
    // The page gets them in this order.
    await Promise.all([
      send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...SELECT_ALL, modifiers, commands: ["selectAll"] }),
      send("Input.dispatchKeyEvent", { type: "keyUp", ...SELECT_ALL, modifiers }),
      send("Input.insertText", { text }),
    ]);
    assertCurrent();
    if (await inElement(backendNodeId, "holds", text)) return false;
  }

  const written = await inElement(backendNodeId, "write", text);
  assertCurrent();
  if (!written.ok) throw new Error(written.error);
  // A choice is not compared with the text afterwards: the answer of `write` is enough.
  if (kind === "choice") return false;
  if (await inElement(backendNodeId, "holds", text)) return true;
  throw new Error(
    `输入未完全生效：目标字段没有接受这 ${lengthOf(text)} 个字符（已脱敏）。已尝试回写，请重新观察页面后重试。`,
  );
}
