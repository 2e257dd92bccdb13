/** Sounds that people bring for their notices. */
import { randomInt, randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { copyFile, mkdir, readFile, rm, stat } from "node:fs/promises";
import { extname, join } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { flushAll } from "@riziro/storage/files";
import type { SettingsStore } from "@riziro/storage/settings";
import type { CustomNotificationSound } from "@riziro/shared/settings";

/**
 * The keys are in lower case, so an extension is lowered before it is looked up. The table decides
 * what can be added and also gives the type in the data URL.
 */
const AUDIO_TYPES: Readonly<Record<string, string>> = {
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".ogg": "audio/ogg",
  ".aac": "audio/aac",
  ".m4a": "audio/mp4",
  ".flac": "audio/flac",
  ".webm": "audio/webm",
};
/** Ten seconds, even of a recording that nobody has compressed. */
const MOST_BYTES = 10 * 1024 * 1024;

interface CustomSoundPorts {
  messages: Pick<PageMessages, "handle">;
  settings: Pick<SettingsStore, "get" | "update">;
  directory: string;
}

export function registerCustomSounds({ messages, settings, directory }: CustomSoundPorts): void {
  const known = () => settings.get().customNotificationSounds ?? [];
  /** Pages can write the settings too: only a name such as we give leads to a file. */
  const pathOf = (fileName: unknown) =>
    typeof fileName === "string" && /^[\da-f-]{36}\.\w+$/.test(fileName) ? join(directory, fileName) : undefined;

  // The checks come before the first write, and the file is copied and flushed before the settings
  // name it, so a failure on the way leaves the list as it was.
  async function add(sourcePath: unknown, label: unknown): Promise<CustomNotificationSound> {
    if (typeof sourcePath !== "string" || typeof label !== "string") throw new Error("请求的参数无效");
    const extension = extname(sourcePath);
    if (!Object.hasOwn(AUDIO_TYPES, extension.toLowerCase())) {
      throw new Error(`不支持的音频格式: ${extension}。支持: mp3, wav, ogg, aac, m4a, flac, webm`);
    }
    const source = await stat(sourcePath).catch(() => undefined);
    if (!source?.isFile()) throw new Error("源文件不存在");
    if (source.size > MOST_BYTES) throw new Error("音频文件超过 10 MB，请换一个更短的");
    // The UUID has 36 characters, hex digits and hyphens, which is the form that pathOf lets
    // through; the extension keeps its case.
    const fileName = randomUUID() + extension;
    await mkdir(directory, { recursive: true, mode: 0o700 });
    await copyFile(sourcePath, join(directory, fileName));
    await flushAll(join(directory, fileName));
    const now = Date.now();
    // The random part is below 36 ** 6 and so has at most six digits in base 36; 35 becomes
    // 00000z. A label that is blank after trimming gives way to a dated one.
    const sound = {
      id: `custom-${now}-${randomInt(36 ** 6)
        .toString(36)
        .padStart(6, "0")}`,
      label: label.trim().slice(0, 30) || `自定义音效 ${new Date(now).toLocaleDateString("zh-CN")}`,
      fileName,
      addedAt: now,
    };
    // The list is read only now, after the awaits, so a sound that was added meanwhile stays in
    // it.
    settings.update({ customNotificationSounds: [...known(), sound] });
    console.info(`[通知] 已添加自定义通知音效: ${sound.label} → ${fileName}`);
    return sound;
  }

  // An unknown id changes nothing. The entry goes even when its file name is refused or the file
  // cannot be deleted, which is only logged.
  async function remove(id: unknown): Promise<CustomNotificationSound[]> {
    const sound = known().find((each) => each.id === id);
    if (!sound) return known();
    const path = pathOf(sound.fileName);
    if (path) {
      await rm(path, { force: true }).catch((error: unknown) => console.error("[通知] 删除自定义音效文件失败:", error));
    }
    // Events that used it sound as they did before anything was chosen.
    const chosen = Object.entries(settings.get().notificationSounds ?? {}).filter(([, soundId]) => soundId !== id);
    // One update drops the sound together with the choices of it, so no event is left with its id.
    settings.update({
      customNotificationSounds: known().filter((each) => each !== sound),
      notificationSounds: Object.fromEntries(chosen),
    });
    console.info(`[通知] 已删除自定义通知音效: ${sound.label}`);
    return known();
  }

  messages.handle("notification-sound:add", (_, sourcePath, label) => add(sourcePath, label));
  messages.handle("notification-sound:remove", (_, id) => remove(id));
  // The name must be in the list and also have the generated form; failing either gives the same
  // error as a file that is gone.
  messages.handle("notification-sound:get-url", async (_, fileName) => {
    const path = known().some((sound) => sound.fileName === fileName) ? pathOf(fileName) : undefined;
    if (!path || !existsSync(path)) throw new Error(`音效文件不存在: ${String(fileName)}`);
    return `data:${AUDIO_TYPES[extname(fileName).toLowerCase()]};base64,${await readFile(path, "base64")}`;
  });
}
