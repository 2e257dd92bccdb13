/** `npm run screenshots [-- name …]`: pictures of the named screens, light and dark, in every size. */
import path from "node:path";
import type { Page } from "playwright-core";
import { projectFolder } from "../../tools/setup/project.mjs";
import { startAgent } from "../frame/agent";
import { startChat } from "../frame/chat";
import { provideDisplay } from "../frame/display";
import { removeFolder } from "../../tools/testing/remove-folder";
import { startRiziro } from "../frame/riziro";
import { until } from "../frame/until";
import type { Screen } from "./screen";
import { screens, sizes } from "./screens";

const folder = path.join(projectFolder, "dist/screenshots");
/**
 * Names begin at the fourth argument. Without names every screen is taken, and a name that matches
 * no screen is passed over.
 */
const wanted = process.argv.slice(3);
const chosen = screens.filter(({ name }) => wanted.length === 0 || wanted.includes(name));

await provideDisplay();
for (const screen of chosen) {
  // A failing screen is reported and the rest still run; the exit code tells of it at the end.
  await take(screen).catch((error) => {
    console.error(`${screen.name}:`, error);
    process.exitCode = 1;
  });
}

/**
 * Takes one screen from start to clean-up. Agent and chat options bring their own app and
 * provider, with agent winning if both are set; otherwise a plain app is started.
 */
async function take(screen: Screen): Promise<void> {
  const around = await screen.surroundings?.();
  // Later entries win, so the surroundings override the screen's own variables.
  const environment = { ...screen.agent?.environment, ...screen.chat?.environment, ...around?.environment };
  // The theme comes last and follows the system, or the emulated colours in photograph would have
  // no effect.
  const settings = { ...(screen.agent ?? screen.chat)?.settings, themeMode: "system" };
  const chat = screen.agent
    ? await startAgent({ ...screen.agent, settings, environment })
    : screen.chat && (await startChat({ ...screen.chat, settings, environment }));
  chat?.provider.play(...(screen.replies ?? []));
  const riziro =
    chat?.riziro ??
    (await startRiziro({
      environment,
      ...(screen.home
        ? { home: screen.home(settings) }
        : {
            files: { ".riziro/settings.json": JSON.stringify(settings) },
            isNewcomer: screen.isNewcomer === true,
          }),
    }));
  try {
    const main = await riziro.mainWindow();
    await photograph(screen.name, main, (await screen.show(main, riziro)) ?? main);
  } finally {
    // The app ends before the services it talks to, and its folder goes last.
    await riziro.end();
    await chat?.provider.close();
    await around?.end();
    await removeFolder(riziro.home);
  }
}

async function photograph(name: string, main: Page, page: Page): Promise<void> {
  // A small window keeps its size.
  const shownSizes = page === main ? sizes : [await page.evaluate(() => ({ width: innerWidth, height: innerHeight }))];
  for (const colorScheme of ["light", "dark"] as const) {
    // The main window tells the others of the system's colours.
    await main.emulateMedia({ colorScheme });
    // The new scheme reaches the page with a delay; a picture taken at once could still have the
    // old colours.
    await until(`the page is ${colorScheme}`, () =>
      page.evaluate((wanted) => getComputedStyle(document.documentElement).colorScheme === wanted, colorScheme),
    );
    for (const size of shownSizes) {
      await page.setViewportSize(size);
      // The name holds just the width, so two sizes of equal width would overwrite each other.
      const file = path.join(folder, `${name}-${colorScheme}-${size.width}.png`);
      await page.screenshot({ path: file, animations: "disabled" });
      console.log(path.relative(projectFolder, file));
    }
  }
}
