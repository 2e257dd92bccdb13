import type { AppSettings, ThemeMode } from "@riziro/shared/settings";
import type { Tone } from "./theme-rules";

/**
 * The page's own copy of the theme. It lets the next page paint its first frame in the right colours, before the host
 * has answered anything. Without storage the defaults apply.
 */
export const storedMode = storedText<ThemeMode>("riziro-theme-mode", /^(light|dark|system|special)$/, "light");
export const storedStyle = storedText<string>("riziro-theme-style", /^[a-z0-9]+(-[a-z0-9]+)*$/, "default");
export const storedVariant = storedText<AppSettings["interfaceVariant"]>(
  "riziro-interface-variant",
  /^classic$/,
  "classic",
);
export const storedSkinTone = storedText<Tone | null>("riziro-skin-tone", /^(light|dark)$/, null);

function storedText<Text extends string | null>(key: string, valid: RegExp, absent: Text) {
  return {
    read(): Text {
      try {
        const text = localStorage.getItem(key);
        return text !== null && valid.test(text) ? (text as Text) : absent;
      } catch {
        return absent;
      }
    },
    write(text: NonNullable<Text>): void {
      try {
        localStorage.setItem(key, text);
      } catch {
        // The choice also stands in the settings.
      }
    },
  };
}
