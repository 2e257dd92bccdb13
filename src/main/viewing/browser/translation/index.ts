/*
 * Switches a page between its own words and a Chinese translation. Each call enters an isolated
 * world of the main frame and there either restores the old texts, or collects the texts, has them
 * translated and writes the answers. The nodes stay in globals of that world between the scripts,
 * so collecting has to come before writing, and writing before restoring. Failures come back as
 * results with an error.
 */
import type { WebPage } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import type { BrowserPanelResult } from "@riziro/shared/messages";
import { collectTexts, restoreTexts, writeTranslations } from "./in-page";
import { createTranslationService } from "./service";

const PUBLIC_ADDRESS = "https://edge.microsoft.com";

interface PageTranslationPorts {
  http: HttpClient;
  /** Of the service; without one the public service is asked. */
  serviceAddress(): string | undefined;
}

interface PageTranslationResult extends BrowserPanelResult {
  /** How many texts are translated now. */
  texts: number;
}

/** Translates what a page says into Chinese, or puts its own words back. */
type TogglePageTranslation = (page: WebPage, isTranslated: boolean) => Promise<PageTranslationResult>;

export function createPageTranslation({ http, serviceAddress }: PageTranslationPorts): TogglePageTranslation {
  // Passed as a function, so the address is asked for anew with each request and not fixed at
  // creation.
  const translate = createTranslationService(http, () => serviceAddress() ?? PUBLIC_ADDRESS);
  const failed = (error: string) => ({ translated: false, texts: 0, error });

  return async (page, isTranslated) => {
    try {
      const run = await scriptsOf(page);
      if (isTranslated) {
        await run(restoreTexts);
        return { translated: false, texts: 0 };
      }
      const texts = await run<string[]>(collectTexts);
      if (texts.length === 0) return failed("当前页面没有可翻译的文本。");
      // The count can be lower than the number of texts: one with an empty translation, or whose
      // node changed while the service worked, is skipped.
      const count = await run<number>(writeTranslations(await translate(texts)));
      return count > 0 ? { translated: true, texts: count } : failed("页面已变化，未写入任何译文，请刷新后重试。");
    } catch (error) {
      console.error("[受管浏览器] 翻译失败:", error);
      const reason = error instanceof Error && error.message ? error.message : "翻译失败。";
      // The state from before the call: a restoring that failed still reports the page as
      // translated.
      return { translated: isTranslated, texts: 0, error: reason };
    }
  };
}

/** Runs scripts in a world that the page cannot see, the same one each time. */
async function scriptsOf({ devtools, mainFrameId }: WebPage) {
  const { executionContextId } = await devtools.send("Page.createIsolatedWorld", {
    frameId: mainFrameId,
    worldName: "riziro-translation",
  });
  return async <Result>(expression: string): Promise<Result> => {
    const { result, exceptionDetails } = await devtools.send("Runtime.evaluate", {
      expression,
      contextId: executionContextId,
      returnByValue: true,
    });
    // An exception in the script arrives inside a successful answer, so without this check it
    // would pass for a value.
    if (exceptionDetails) throw new Error("页面脚本执行失败");
    return result.value as Result;
  };
}
