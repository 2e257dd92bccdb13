/*
 * Lets a person choose an avatar from a grid of emoji, a text field or a picture file. All three
 * ways end in `save`, which hands one string to the parent, clears the field and closes the
 * popover. The avatar itself belongs to the parent; only the typed text and whether the popover is
 * open are kept here.
 */
import { ImageUp, Pencil } from "lucide-react";
import { useRef, useState } from "react";
import { base64Of } from "../../lib/base64";
import { toast } from "../../lib/toast";
import { Button } from "../../ui/button";
import { Popover } from "../../ui/popover";
import { Spinner } from "../../ui/spinner";
import { TextField } from "../../ui/text-field";
import { UserAvatar } from "../../ui/user-avatar";

interface AvatarPickerProps {
  avatar: string;
  isSaving: boolean;
  /** A character, or a picture as a data address. */
  onSave(avatar: string): void;
}

/**
 * 5,242,880 bytes; a file of exactly this size still passes. The limit is for the file itself, and
 * its base64 form is about a third longer.
 */
const MOST_BYTES = 5 * 1024 * 1024;
const pictureTypes = ["image/png", "image/jpeg", "image/gif", "image/webp"];

/**
 * Exactly one space must stand between two entries, as a second one would yield an empty button.
 * Entries serve as React keys within their row, and the first of each row as the key of the row,
 * so neither may repeat.
 */
const emoji = [
  "😀 😄 😊 🙂 😎 🤓 🧐 🤠 🥳 😴 👩 👨 🧑 👧 👦 👵 👴 🧔 👩‍💻 👨‍💻 👩‍🎨 👨‍🎨 👩‍🔬 👨‍🔬 👩‍🏫 👨‍🏫 👩‍🚀 👨‍🚀 🧙 🥷",
  "🐶 🐱 🐭 🐹 🐰 🦊 🐻 🐼 🐨 🐯 🦁 🐮 🐷 🐸 🐵 🐔 🐧 🐦 🦉 🦄 🐝 🦋 🐢 🐙 🐳 🐬",
  "🌱 🌿 🍀 🎋 🌵 🌲 🌸 🌻 🌹 🌙 ⭐ ☀️ 🌈 🌊 🔥 ❄️ ⛰️ 🏝️",
  "🍎 🍊 🍋 🍉 🍓 🍑 🥑 🌽 🍞 🍜 🍣 🍵 ☕ 🍰 🎂",
  "⚽ 🏀 🎾 🏸 🏓 🎸 🎹 🎧 🎨 🎬 📷 📚 ✏️ 🚲 🚀 💡 💎 ❤️",
].map((row) => row.split(" "));

/**
 * The three parts cover pictographs, flags made of two regional indicators, and keycaps, which end
 * in U+20E3. A bare digit such as "1" matches none of them.
 */
const isEmoji = (text: string) => /\p{Extended_Pictographic}|\p{Regional_Indicator}{2}|\u20E3/u.test(text);

/** The first one in what was typed or pasted. Many are made of several characters. */
const emojiIn = (text: string) =>
  Array.from(new Intl.Segmenter().segment(text), ({ segment }) => segment).find(isEmoji);

export function AvatarPicker({ avatar, isSaving, onSave }: AvatarPickerProps) {
  const [isOpen, setIsOpen] = useState(false);
  const [typed, setTyped] = useState("");
  const chooser = useRef<HTMLInputElement>(null);

  function save(next: string): void {
    onSave(next);
    setTyped("");
    setIsOpen(false);
  }
  function type(text: string): void {
    // The first emoji is saved at once and the text around it dropped: "hi" followed by a woman at
    // a computer saves that whole sign, not just the woman. Text without an emoji stays in the
    // field.
    const found = emojiIn(text);
    if (found) save(found);
    else setTyped(text);
  }
  // Closing the file chooser without a choice may give undefined, which ends quietly. Type and
  // size are checked first because they need no reading of the file, while the steps after them
  // load it.
  async function readPicture(file: File | undefined): Promise<void> {
    if (!file) return;
    if (!pictureTypes.includes(file.type)) return void toast.error("请选择 PNG、JPEG、GIF 或 WebP 图片");
    if (file.size > MOST_BYTES) return void toast.error("头像图片不能超过 5MB");
    try {
      // Some are damaged, or of another kind than their name says.
      (await createImageBitmap(file)).close();
      // Stands inside the `try` so that a failure to read the bytes gives the same message as a
      // picture that cannot be decoded, and the old avatar stays.
      save(`data:${file.type};base64,${await base64Of(file)}`);
    } catch {
      toast.error("无法读取头像图片，请重新选择");
    }
  }
  return (
    <Popover
      label="选择头像"
      isOpen={isOpen}
      onOpenChange={setIsOpen}
      trigger={
        <button
          type="button"
          aria-label="更换头像"
          disabled={isSaving}
          className="group/avatar relative flex shrink-0 rounded-lg"
        >
          <UserAvatar avatar={avatar} size={88} />
          <span className="absolute -right-1 -bottom-1 flex size-6 items-center justify-center rounded-full border border-border bg-field text-muted-foreground transition-colors group-hover/avatar:text-foreground *:size-3.5">
            {isSaving ? <Spinner /> : <Pencil aria-hidden />}
          </span>
        </button>
      }
    >
      <div className="flex flex-col gap-3">
        <div role="group" aria-label="表情" className="flex max-h-60 flex-col gap-2 overflow-y-auto">
          {emoji.map((row) => (
            <div key={row[0]} className="grid grid-cols-8">
              {row.map((each) => (
                <button
                  key={each}
                  type="button"
                  aria-label={`用 ${each} 作头像`}
                  onClick={() => save(each)}
                  className="flex aspect-square items-center justify-center rounded-sm text-title hover:bg-hover"
                >
                  {each}
                </button>
              ))}
            </div>
          ))}
        </div>
        <TextField label="其他表情" placeholder="输入或粘贴一个表情" value={typed} onChange={type} />
        <Button icon={<ImageUp />} disabled={isSaving} onClick={() => chooser.current?.click()}>
          上传自定义图片
        </Button>
        <input
          ref={chooser}
          type="file"
          hidden
          aria-label="上传头像图片"
          accept={pictureTypes.join(",")}
          onChange={({ target }) => {
            // The file is taken out before the value is cleared, since clearing also empties the
            // input's list of files.
            const [file] = target.files ?? [];
            // The same file can be chosen again.
            target.value = "";
            void readPicture(file);
          }}
        />
      </div>
    </Popover>
  );
}
