/** Skins: the looks that ship with the program, those that people install, and the tool with which agents make them. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { AgentTool } from "@riziro/agent-core/contract";
import type { DesktopRuntime } from "@riziro/desktop";
import type { AppSettings } from "@riziro/shared/settings";
import { createSkinTool, type LocalPicture } from "./agent-skin";
import { registerSkinHandlers } from "./handlers";
import { createSkinInstaller } from "./install";
import { createSkinLibrary } from "./library";

interface SkinsPorts {
  desktop: Pick<DesktopRuntime, "messages" | "dialogs" | "system" | "schemes" | "appearance">;
  builtinDirectory: string;
  /** What people begin their own skin with. */
  templateDirectory: string;
  userDirectory: string;
  currentTheme(): Pick<AppSettings, "themeMode" | "themeStyle">;
  /** Saves it, and every window shows it. */
  chooseTheme(theme: Pick<AppSettings, "themeMode" | "themeStyle">): void;
}

/**
 * Builds one library and one installer, and gives the same pair to the page handlers and to the
 * agents' tool. They have to share it: the installer makes this library forget its scan after a
 * change, and a second library would go on answering with the old one.
 */
export function createSkins({ desktop, currentTheme, chooseTheme, ...directories }: SkinsPorts) {
  const { messages, schemes } = desktop;
  const { userDirectory } = directories;
  const library = createSkinLibrary({
    ...directories,
    // The library's answer gets the id back as the host of a request and the reference as its
    // path.
    addressOf: (id, reference) => schemes.addressOf("riziro-skin", reference, id),
  });
  const installer = createSkinInstaller(userDirectory, library);

  return {
    registerHandlers(): void {
      // The style sheets that the library hands out hold addresses of this scheme, so their
      // pictures load only when it is served.
      schemes.serve("riziro-skin", library.answer);
      registerSkinHandlers({
        desktop,
        library,
        installer,
        ...directories,
        deleted(id) {
          const { themeMode, themeStyle } = currentTheme();
          // With special and ocean as the current theme, deleting ocean leads to the default dark
          // theme, while deleting lake changes nothing.
          if (themeMode === "special" && themeStyle === id) chooseTheme({ themeMode: "dark", themeStyle: "default" });
        },
      });
    },

    /** Whether windows are dark now. */
    async isDarkThemeActive(): Promise<boolean> {
      const { themeMode, themeStyle } = currentTheme();
      if (themeMode === "system") return desktop.appearance.isDark;
      if (themeMode !== "special") return themeMode === "dark";
      // A special theme is as dark as the tone of its skin. One without a style, or whose skin is
      // not found, counts as not dark.
      return themeStyle !== undefined && (await library.find(themeStyle))?.tone === "dark";
    },

    // Asks the disk and not the library, so a folder that the scan skipped for its manifest is
    // there too.
    isThere: (id: string): boolean => existsSync(join(userDirectory, id)),
    toolFor: (readPicture: (path: string) => Promise<LocalPicture>): AgentTool =>
      createSkinTool({
        installer,
        readPicture,
        skinFolder: (id) => join(userDirectory, id),
        announce(skin, apply) {
          messages.sendToAll("skins:changed", {});
          if (apply) chooseTheme({ themeMode: "special", themeStyle: skin.id });
        },
      }),
  };
}
