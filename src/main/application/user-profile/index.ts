/** How the person is named and shown in their conversations. */
import type { PageMessages } from "@riziro/desktop";
import { createJsonDocument } from "@riziro/storage/files";
import { asText, isRecord } from "@riziro/shared";
import { checkProfilePassword } from "@riziro/shared/core";
import type { UserProfile } from "@riziro/shared/messages";
import * as z from "zod";

interface UserProfilePorts {
  path: string;
  changed(): void;
}

/**
 * Counts decoded bytes. Base64 makes 4 characters of 3 bytes, so 5242880 bytes may take 6990508
 * characters, and the 64 added in the check leave room for the `data:image/...;base64,` prefix.
 */
const PICTURE_BYTES = 5 * 1024 * 1024;
const picture = /^data:image\/(png|jpeg|gif|webp);base64,[\w+/]+=*$/;

/** A picture is kept itself: an address would be fetched by every page that shows it. */
const isAvatar = (text: string) =>
  text.length <= 16 || (text.length <= Math.ceil(PICTURE_BYTES / 3) * 4 + 64 && picture.test(text));

/**
 * Zod drops keys that are not named here, so a caller cannot add fields of its own to the stored
 * profile. Trimming comes before the length checks, so a name of mere spaces fails as empty.
 */
const changesSchema = z.object({
  userName: z.string("请求的参数无效").trim().min(1, "名字不能为空").max(40, "名字最多 40 个字").optional(),
  avatar: z.string("请求的参数无效").refine(isAvatar, "头像须是表情，或不超过 5MB 的图片").optional(),
});

export function createUserProfile({ path, changed }: UserProfilePorts) {
  const document = createJsonDocument<UserProfile>({
    path,
    initial: () => ({ userName: "", avatar: "" }),
    parse(stored) {
      if (!isRecord(stored)) throw new Error("no profile");
      const { userName, avatar } = stored;
      // Other stored fields are carried along, and since `update` spreads what was read, they
      // outlast the next write too.
      return { ...stored, userName: asText(userName), avatar: asText(avatar) };
    },
  });
  const read = () => document.read().value;

  function update(changes: unknown): UserProfile {
    const { data, error } = changesSchema.safeParse(changes);
    // Even a change without fields parses to an object, so missing data means that the check
    // failed. The first issue's message becomes the error.
    if (!data) throw new Error(error.issues[0]?.message ?? "请求的参数无效");
    // A key that is left out keeps its stored value.
    const profile = { ...read(), ...data };
    document.write(profile);
    changed();
    return profile;
  }

  /** Another computer's takes the place of this one, as far as it says something. */
  function changesFrom(packed: unknown): Partial<UserProfile> {
    const [before, foreign] = [read(), isRecord(packed) ? packed : {}];
    // Empty values and equal ones do not count. With "Ann" and a picture stored here, a packed
    // "Ben" with an empty avatar yields the name alone, and the picture stays.
    const names = (["userName", "avatar"] as const).filter((name) => foreign[name] && foreign[name] !== before[name]);
    return Object.fromEntries(names.map((name) => [name, foreign[name]]));
  }

  return {
    replaces: (packed: unknown): string[] =>
      Object.keys(changesFrom(packed)).map((name) => (name === "avatar" ? "头像" : "你的名字")),
    async merge(packed: unknown, { keep }: { keep(path: string): Promise<void> }): Promise<boolean> {
      const changes = changesFrom(packed);
      if (Object.keys(changes).length === 0) return false;
      // Has to finish before the update overwrites the file. If it rejects, the profile stays as
      // it was.
      await keep(path);
      // The packed values have not been checked until here, so an invalid one makes the merge
      // reject.
      update(changes);
      return true;
    },
    registerHandlers(messages: PageMessages): void {
      messages.handle("user-profile:get", () => read());
      messages.handle("user-profile:update", (_, changes) => update(changes));

      // Only an engine that serves other devices too guards the profile with a password.
      messages.handle("user-profile:get-access-state", () => ({
        supported: false,
        configured: false,
        reason: "legacy" as const,
      }));
      messages.handle("user-profile:set-access-password", (_, password) => {
        if (password !== null) checkProfilePassword(password, "set");
        throw new Error("当前模式未接入 Core，不支持档案访问密码");
      });
      messages.handle("user-profile:unlock", (_, password) => {
        checkProfilePassword(password, "unlock");
        throw new Error("当前模式不需要档案访问密码");
      });
    },
  };
}
