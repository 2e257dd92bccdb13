/** The system's own box, for machines whose administrators forbid PowerShell. The words on its buttons are fixed. */
import { callAndWait } from "../../processes/windows/library";
import type { MessageButtons, MessageOptions } from "../message-buttons";

/** By how many buttons there are: the kind of box, and each button's number and word. */
const boxes = [
  { kind: 0, buttons: [{ id: 1, word: "确定" }] },
  {
    kind: 1,
    buttons: [
      { id: 1, word: "确定" },
      { id: 2, word: "取消" },
    ],
  },
  {
    kind: 3,
    buttons: [
      { id: 6, word: "是" },
      { id: 7, word: "否" },
      { id: 2, word: "取消" },
    ],
  },
];
const icons = { error: 0x10, warning: 0x30, info: 0x40 } as const;
const SECOND_IS_DEFAULT = 0x100;
const IN_FRONT = 0x10000 | 0x40000;

export async function showPlainMessage(
  { kind, title, text }: Pick<MessageOptions, "kind" | "title" | "text">,
  { labels, defaultButton }: MessageButtons,
): Promise<number> {
  const { kind: box, buttons } = boxes[labels.length - 1]!;
  const legend = labels.map((label, index) => `${buttons[index]!.word}：${label}`).join("\n");
  const words = labels.length > 1 ? `${text}\n\n${legend}` : text;
  const style = box | icons[kind] | (defaultButton * SECOND_IS_DEFAULT) | IN_FRONT;
  const declaration = "int MessageBoxW(uintptr_t, str16, str16, uint32_t)";
  const chosen = await callAndWait("user32.dll", declaration, 0, words, title, style);
  const index = buttons.findIndex(({ id }) => id === chosen);
  if (index < 0) throw new Error("Windows 没有显示消息");
  return index;
}
