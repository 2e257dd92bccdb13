/** `npm run screenshots [-- name …]`: pictures of the named screens, light and dark, in every size. */
import path from "node:path";
import { projectFolder } from "../../tools/setup/project.mjs";
import { startAgent } from "../frame/agent";
import { startChat } from "../frame/chat";
import { provideDisplay } from "../frame/display";
import { removeFolder } from "../../tools/testing/remove-folder";
import { startRiziro } from "../frame/riziro";
import { screens, sizes } from "./screens";

const folder = path.join(projectFolder, "dist/screenshots");
const wanted = process.argv.slice(3);
const chosen = screens.filter(({ name }) => wanted.length === 0 || wanted.includes(name));

await provideDisplay();
for (const themeMode of ["light", "dark"]) {
  for (const screen of chosen) {
    const settings = { ...(screen.agent ?? screen.chat)?.settings, themeMode };
    const chat = screen.agent
      ? await startAgent({ ...screen.agent, settings })
      : screen.chat && (await startChat({ ...screen.chat, settings }));
    chat?.provider.play(...(screen.replies ?? []));
    const riziro =
      chat?.riziro ??
      (await startRiziro(
        screen.home
          ? { home: screen.home({ themeMode }) }
          : {
              files: { ".riziro/settings.json": JSON.stringify({ themeMode }) },
              isNewcomer: screen.isNewcomer === true,
            },
      ));
    const main = await riziro.mainWindow();
    const page = (await screen.show(main, riziro)) ?? main;
    for (const size of sizes) {
      await page.setViewportSize(size);
      const file = path.join(folder, `${screen.name}-${themeMode}-${size.width}.png`);
      await page.screenshot({ path: file, animations: "disabled" });
      console.log(path.relative(projectFolder, file));
    }
    await riziro.end();
    await chat?.provider.close();
    await removeFolder(riziro.home);
  }
}
