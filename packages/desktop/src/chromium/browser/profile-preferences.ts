import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { isRecord } from "@riziro/shared";
import { renamePatiently } from "../../files";

export type Preferences = { [key: string]: unknown };

/** What no flag says: our windows show nothing that belongs to a browser. */
const ourPreferences: Preferences = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  // The system's own window frame, as every other program has it.
  browser: { custom_chrome_frame: false, has_seen_welcome_page: true },
  credentials_enable_service: false,
  // A page cannot put a file into the user's folders without the user choosing its place.
  download: { prompt_for_download: true },
  // One size for all our pages: an address with a size of its own would not follow it.
  partition: { per_host_zoom_levels: null },
  intl: { accept_languages: "zh-CN,zh,en", selected_languages: "zh-CN,zh,en" },
  profile: {
    exit_type: "Normal",
    password_manager_enabled: false,
    // After a few, a previewed page saves no more files that nobody has asked it for.
    default_content_setting_values: { automatic_downloads: 2 },
  },
  search: { suggest_enabled: false },
  signin: { allowed: false },
  translate: { enabled: false },
  // Previewed pages would send packets past our server. The flag of this name does nothing in a whole browser.
  webrtc: { ip_handling_policy: "disable_non_proxied_udp" },
};

/**
 * For the browser as a whole. Our server finds all names for it, and a previewed page could ask for one only to carry
 * something to whoever answers. So its own way to ask leads nowhere.
 */
const ourState: Preferences = {
  dns_over_https: { mode: "secure", templates: "https://127.0.0.1:1/dns-query" },
};

const allowed = 1;
const blocked = 2;

/** A page gets no permission, and asks nobody for one. */
export const noRights: Preferences = {
  profile: {
    default_content_setting_values: Object.fromEntries(
      (
        "geolocation notifications media_stream_camera media_stream_mic midi_sysex sensors idle_detection " +
        "local_fonts window_placement usb_guard serial_guard bluetooth_guard hid_guard bluetooth_scanning " +
        "file_system_read_guard file_system_write_guard vr ar payment_handler"
      )
        .split(" ")
        .map((name) => [name, blocked]),
    ),
  },
};

/**
 * What a desktop program simply has. Only the pages of this origin get it: what is granted over DevTools counts for every
 * frame in them, also for a foreign one.
 */
export function rightsOf(origin: string): Preferences {
  const ofOrigin = { [`${origin}:80,*`]: { setting: allowed } };
  const exceptions = { notifications: ofOrigin, media_stream_mic: ofOrigin, clipboard: ofOrigin };
  return merge(noRights, { profile: { content_settings: { exceptions } } });
}

/** Writes our preferences into the profile before the browser starts. What else it remembers stays. */
export async function preparePreferences(profileDirectory: string, more: Preferences = {}): Promise<void> {
  await Promise.all([
    change(path.join(profileDirectory, "Default", "Preferences"), (before) =>
      merge(merge(withReadablePlaces(before), ourPreferences), more),
    ),
    change(path.join(profileDirectory, "Local State"), (before) => merge(before, ourState)),
  ]);
}

async function change(file: string, changed: (before: Preferences) => Preferences): Promise<void> {
  const before = await readPreferences(file);
  const after = changed(before);
  if (JSON.stringify(after) === JSON.stringify(before)) return;
  await mkdir(path.dirname(file), { recursive: true });
  const temporary = `${file}.riziro`;
  await writeFile(temporary, JSON.stringify(after), { mode: 0o600 });
  renamePatiently(temporary, file);
}

/**
 * The browser writes the last place of a window as if the dots in the window's name were steps of a path, and looks for
 * it under the whole name. Without that, every start shows the window somewhere else first.
 */
function withReadablePlaces(preferences: Preferences): Preferences {
  const browser = preferences["browser"];
  const places = isRecord(browser) && browser["app_window_placement"];
  if (!isRecord(places)) return preferences;
  const whole = Object.entries(places).flatMap(([host, inner]) =>
    isRecord(inner) ? Object.entries(inner).map(([rest, place]) => [`${host}.${rest}`, place] as const) : [],
  );
  const readable = Object.fromEntries(whole.filter(([, place]) => isRecord(place)));
  return merge(preferences, { browser: { app_window_placement: readable } });
}

/** A broken file is the browser's own to report; it starts with ours alone then. */
async function readPreferences(file: string): Promise<Preferences> {
  try {
    const value: unknown = JSON.parse(await readFile(file, "utf8"));
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

export function merge(base: Preferences, over: Preferences): Preferences {
  const merged = { ...base };
  for (const [key, value] of Object.entries(over)) {
    const below = base[key];
    merged[key] = isRecord(value) ? merge(isRecord(below) ? below : {}, value) : value;
  }
  return merged;
}
