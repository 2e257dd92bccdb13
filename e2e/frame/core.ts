import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { CoreAddressInput } from "@riziro/shared/messages";
import type { Page } from "playwright-core";
import type { CoreOptions } from "../../tools/core";
import { startCoreProcess, type CoreProcess } from "../../tools/core/start";
import { provideKeychain } from "../../tools/testing/keychain";
import { removeFolder } from "../../tools/testing/remove-folder";
import { CHAT_KEY } from "./chat";

/** A Core with a home of its own, and the person's way to it. */
export interface CoreOfTest {
  readonly home: string;
  readonly root: string;
  /** What Riziro needs to keep its key. */
  readonly environment: Record<string, string>;
  readonly address: CoreAddressInput;
  /** The window works with it from now on. */
  addTo(page: Page): Promise<void>;
  /** The same for a window that shows an agent. */
  select(page: Page): Promise<void>;
  kill(): Promise<void>;
  freeze(): void;
  goOn(): void;
  /** At the same address, with the same data; or somebody else there. */
  startAgain(other?: Partial<Pick<CoreOptions, "coreId" | "version">>): Promise<void>;
  end(): Promise<void>;
}

/** `environment` is Riziro's own, and the Core's too. */
export async function startCoreOfTest(
  files: Readonly<Record<string, string>>,
  environment: Readonly<Record<string, string>> = {},
): Promise<CoreOfTest> {
  const home = mkdtempSync(path.join(tmpdir(), "riziro-core-"));
  const options = { token: CHAT_KEY, coreId: "studio" };
  let core: CoreProcess = await startCoreProcess(home, options, files, environment);
  const port = Number(new URL(core.url).port);
  const address = { name: "工作室", baseUrl: core.url, token: CHAT_KEY };
  async function select(page: Page): Promise<void> {
    await page.evaluate(async (input) => {
      const { id } = await window.desktopAPI.addCoreTarget(input);
      // As by somebody who has agreed.
      await window.desktopAPI.updateCoreTarget(id, { lendsDesktop: true });
      await window.desktopAPI.selectCoreTarget(id);
    }, address);
    await page.getByRole("button", { name: "当前内核：工作室" }).waitFor();
  }
  return {
    home,
    root: path.join(home, ".riziro"),
    environment: { PATH: provideKeychain(path.join(home, "keychain"), environment.PATH) },
    address,
    select,
    async addTo(page) {
      await select(page);
      // Its lists have been read.
      await page.getByText("还没有对话").waitFor();
    },
    kill: () => core.kill(),
    freeze: () => core.freeze(),
    goOn: () => core.goOn(),
    startAgain: async (other) =>
      void (core = await startCoreProcess(home, { ...options, port, ...other }, {}, environment)),
    async end() {
      await core.stop();
      await removeFolder(home);
    },
  };
}
