/*
 * Follows one profile through three starts on Linux: with nothing remembered, after two tones that
 * differ, and after two that agree. Only the second start forces a tone. The calls share the
 * profile folder, so their order matters.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { prepareFirstFrame, rememberTone } from "./first-frame";

test.runIf(process.platform === "linux")("a browser is told of our colours only when the system has others", () => {
  const profile = mkdtempSync(path.join(tmpdir(), "riziro-profile-"));
  onTestFinished(() => rmSync(profile, { recursive: true }));
  const colours = { light: "#fafafa", dark: "#101114" };

  expect(prepareFirstFrame(profile, colours)).toMatchObject({ forced: undefined, environment: {} });
  rememberTone(profile, "dark", "light");
  const { forced, environment } = prepareFirstFrame(profile, colours);
  expect(forced).toBe("dark");
  // The theme is looked up by way of the returned variables: the first data folder, then the name
  // in `GTK_THEME`.
  const share = environment.XDG_DATA_DIRS!.split(":")[0]!;
  const theme = path.join(share, "themes", environment.GTK_THEME!, "gtk-3.0/gtk.css");
  expect(readFileSync(theme, "utf8")).toContain(colours.dark);

  rememberTone(profile, "dark", "dark");
  expect(prepareFirstFrame(profile, colours).forced).toBeUndefined();
});
