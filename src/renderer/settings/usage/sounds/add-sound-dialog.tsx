/*
 * Lets the user pick an audio file, name it and add it as a notification sound. A picked file is
 * measured first and counts as chosen only if its metadata loads and it is short enough.
 * Submitting sends its path and name to the desktop side, and the sound that comes back goes to
 * the caller before the dialog closes.
 */
import type { CustomNotificationSound } from "@riziro/shared/settings";
import { FileAudio } from "lucide-react";
import { useRef, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import { FormDialog } from "../../../ui/form-dialog";
import { Field } from "../../../ui/field";
import { TextField } from "../../../ui/text-field";

const MOST_SECONDS = 10;
const extensions = ["mp3", "wav", "ogg", "aac", "m4a", "flac", "webm"];

interface AddSoundDialogProps {
  isOpen: boolean;
  onClose(): void;
  onAdded(sound: CustomNotificationSound): void;
}

export function AddSoundDialog({ isOpen, onClose, onAdded }: AddSoundDialogProps) {
  const picker = useRef<HTMLInputElement>(null);
  const [file, setFile] = useState<File | null>(null);
  const [name, setName] = useState("");

  // Closing is only a change of a prop for this component, so its state would outlive it; without
  // the reset the next opening would show the old file and name.
  function close(): void {
    setFile(null);
    setName("");
    onClose();
  }
  const pick = useAction("这个音频不能用作提示音", async (picked: File) => {
    // The earlier file goes before the check, so a rejected pick leaves nothing that could be
    // submitted.
    setFile(null);
    // Exactly 10 seconds still passes; 10.1 is refused.
    if ((await secondsOf(picked)) > MOST_SECONDS) throw new Error(`音频超过 ${MOST_SECONDS} 秒`);
    setFile(picked);
    // A name already typed stays. Otherwise the last extension is cut off and the rest kept to 30
    // characters, the limit of the field: "my.ding.mp3" gives "my.ding".
    setName((before) => before || picked.name.replace(/\.[^.]+$/, "").slice(0, 30));
  });
  const add = useAction("音效没能添加", async () => {
    if (!file || !name.trim()) return;
    // If either call fails, the lines after it do not run, and the dialog keeps file and name for
    // another try.
    onAdded(await desktopAPI.addCustomNotificationSound(await desktopAPI.getPathForFile(file), name.trim()));
    close();
  });

  return (
    <FormDialog
      isOpen={isOpen}
      onClose={close}
      size="small"
      title="添加自定义音效"
      description={`选择一个音频文件（最长 ${MOST_SECONDS} 秒），支持的格式: ${extensions.join(", ")}`}
      submitLabel="添加"
      canSubmit={file !== null && name.trim() !== "" && !pick.isBusy}
      isBusy={add.isBusy}
      onSubmit={add.run}
    >
      <div className="flex flex-col gap-4">
        <Field label="音频文件">
          {(marks) => (
            <Button {...marks} icon={<FileAudio />} isBusy={pick.isBusy} onClick={() => picker.current!.click()}>
              {pick.isBusy ? "验证中..." : (file?.name ?? "选择音频文件...")}
            </Button>
          )}
        </Field>
        <input
          ref={picker}
          type="file"
          hidden
          accept={extensions.map((extension) => `.${extension}`).join()}
          onChange={({ currentTarget }) => {
            // An empty selection gives undefined here, and the current file stays as it is.
            const [picked] = currentTarget.files ?? [];
            if (picked) pick.run(picked);
            // Without this, picking the same file again would fire no change event, for instance
            // after a failed check.
            currentTarget.value = "";
          }}
        />
        <TextField label="音效名称" placeholder="例如: 我的提示音" maxLength={30} value={name} onChange={setName} />
      </div>
    </FormDialog>
  );
}

/**
 * Loads the file into an audio element that is never played, just far enough to learn its length.
 */
async function secondsOf(file: File): Promise<number> {
  const address = URL.createObjectURL(file);
  try {
    const audio = new Audio();
    await new Promise((resolve, reject) => {
      // Both listeners are in place before the source is set, which starts the loading. One of
      // them settles the promise.
      audio.addEventListener("loadedmetadata", resolve, { once: true });
      audio.addEventListener("error", () => reject(new Error("这个文件无法播放")), { once: true });
      audio.src = address;
    });
    return audio.duration;
  } finally {
    // Runs after success and failure alike; an address left unreleased would keep the file's data
    // reachable for as long as the page lives.
    URL.revokeObjectURL(address);
  }
}
