/** The browser as agents use it, one table for all runtimes. */
import {
  defineAgentTool,
  textOutcome,
  type AgentTool,
  type LeftBehind,
  type ToolEffect,
} from "@riziro/agent-core/contract";
import type { ProductToolName } from "@riziro/shared/product-tools";
import * as z from "zod";
import type { BrowserActions, Target } from "./actions";
import { isIrreversible } from "./actions/target-kind";

const server = "browser";
/**
 * Counts UTF-16 units, not bytes. The bound keeps one call from carrying text without end into the
 * page or the conversation.
 */
const text = (most: number) => z.string().max(most);
/**
 * Stays undefined when absent and is handed on like that; choosing the working tab is left to
 * `actions`.
 */
const tabId = text(200).optional().describe("A tab from BrowserListTabs. Your working tab when absent.");
/**
 * Sets no least length, so an empty selector passes where a tool merely makes this optional;
 * BrowserDomAction adds `min(1)` itself.
 */
const selector = text(1000).describe("CSS selector; frames and open shadow roots are searched too.");
/**
 * Only the length is checked here. Whether a ref still belongs to something on the page can only
 * show when `actions` uses it.
 */
const ref = text(500).min(1).describe('From the latest BrowserObserve, for example "r3-12".');

interface BrowserToolPorts {
  actions: BrowserActions;
  /**
   * Stands apart from `actions` because it takes the path of a local file and not a web address.
   * Its result goes to the agent as JSON, like that of the other tools made by `tool`.
   */
  preview(target: Target, filePath: string): Promise<unknown>;
}

/**
 * The tools keep no state of their own. BrowserClick and BrowserFill take refs that BrowserObserve
 * has given out, so they all have to work on the same `actions`.
 */
export function createBrowserTools({ actions, preview }: BrowserToolPorts): AgentTool[] {
  // Makes one entry of the table from its fields and a call into `actions`. `Input` is inferred
  // from the fields, so `run` gets their types without naming them again. `leftBy` takes `never`
  // so that a function for any particular result type fits; the compiler therefore does not
  // compare that type with what `run` really returns.
  function tool<Input extends z.ZodRawShape>(
    name: ProductToolName,
    effect: ToolEffect,
    description: string,
    input: () => Input,
    run: (input: z.output<z.ZodObject<Input>>, target: Target) => unknown,
    leftBy?: (result: never) => LeftBehind | undefined,
  ): AgentTool {
    return defineAgentTool({
      server,
      name,
      knownAs: name,
      effect,
      description,
      // A function and not a finished schema, so the fields are put together only when somebody
      // asks for them.
      input: () => z.object({ ...input(), tabId }),
      async run(sent, { signal }) {
        // The compiler does not check this cast. It holds because the input is described by the
        // schema just above, so the two have to change together.
        const given = sent as z.output<z.ZodObject<Input>> & { tabId?: string };
        // The signal travels in the target, so an action can stop when the agent's call is
        // cancelled. `await` takes plain values as well as promises, which `listTabs` needs since
        // it answers directly.
        const result = await run(given, { tabId: given.tabId, signal });
        // The agent reads the result as JSON text, so a field that JSON leaves out never reaches
        // it. `left` is filled for BrowserClick alone, and there only when `isIrreversible` says
        // so of the clicked name. When `run` throws, nothing is reported as left behind.
        return { ...textOutcome(JSON.stringify(result)), left: leftBy?.(result as never) };
      },
    });
  }

  // An effect belongs to the tool and not to the single call: BrowserDomAction "acts" even when it
  // only inspects, since the same tool can also click and fill. A name must be a
  // `ProductToolName`, so a new tool has to be known there first. Descriptions are read by the
  // agent and name other tools, so renaming one means changing these texts too.
  return [
    tool(
      "BrowserObserve",
      "reads",
      "See the page in your working tab: its controls and texts in reading order, frames and shadow roots included. Each has a ref for BrowserClick and BrowserFill. Refs live until you observe again or the page changes.",
      () => ({ maxElements: z.int().min(20).max(400).optional().describe("Default 120; controls come before texts.") }),
      ({ maxElements }, target) => actions.observe(target, maxElements),
    ),
    tool(
      "BrowserNavigate",
      "browses",
      "Open a web address in your working tab. Create one with BrowserNewTab first when you have none. The person sees the page and shares its logins.",
      () => ({ url: text(2048).min(1) }),
      ({ url }, target) => actions.navigate(target, url),
    ),
    tool(
      "BrowserGoBack",
      "browses",
      "Go back in the tab's history.",
      () => ({}),
      (_, target) => actions.goBack(target),
    ),
    tool(
      "BrowserGoForward",
      "browses",
      "Go forward in the tab's history.",
      () => ({}),
      (_, target) => actions.goForward(target),
    ),
    tool(
      "BrowserReload",
      "browses",
      "Load the tab's page again.",
      () => ({}),
      (_, target) => actions.reload(target),
    ),
    tool(
      "BrowserScroll",
      "reads",
      "Scroll the page or a part of it, mostly to make it load more. BrowserObserve and BrowserExtract also read what is out of view.",
      () => ({
        direction: z.enum(["up", "down", "left", "right"]).optional().describe("Default down."),
        amount: z.number().min(1).max(20_000).optional().describe("Pixels; most of a screen when absent."),
        selector: selector.optional(),
      }),
      (input, target) => actions.scroll(target, input),
    ),
    tool(
      "BrowserExtract",
      "reads",
      'Read content of the page: text, links, tables or attributes of everything that a selector matches. Cheaper than observing when you only read. A long text is cut and marked truncated: read on with a narrower selector, such as "p".',
      () => ({
        mode: z.enum(["text", "links", "table", "attributes"]).optional().describe("Default text."),
        selector: selector.optional(),
        limit: z.int().min(1).max(100).optional().describe("Default 50."),
      }),
      (input, target) => actions.extract(target, input),
    ),
    tool(
      "BrowserWaitFor",
      "reads",
      "Wait until the address or the visible text contains a value, or a selector matches. Answers matched=false when the time is up.",
      () => ({
        kind: z.enum(["url", "text", "selector"]),
        value: text(2000).min(1),
        timeoutMs: z.number().min(250).max(30_000).optional().describe("Default 10000."),
      }),
      ({ kind, value, timeoutMs }, target) => actions.waitFor(target, { kind, value }, timeoutMs),
    ),
    tool(
      "BrowserClick",
      "interacts",
      'Click an element. status "verified" means that the page changed; "unknown" means that nothing changed visibly: observe before you decide anything, and do not click again blindly. "appeared" has new words on the page, also of notices that are gone by now.',
      () => ({ ref }),
      ({ ref }, target) => actions.click(target, ref),
      // Nobody knows what a site keeps of the others, and most of them only show something.
      ({ clicked }: { clicked: string }) => (isIrreversible(clicked) ? { name: clicked } : undefined),
    ),
    tool(
      "BrowserFill",
      "interacts",
      "Replace the content of a field, choose an option of a list by its name, or set a slider to a number. Where a field offers suggestions, wait for them and click one; a readonly one is clicked, too. Leave passwords and codes to the person unless they gave them to you for this page.",
      () => ({ ref, text: text(100_000) }),
      ({ ref, text }, target) => actions.fill(target, ref, text),
    ),
    tool(
      "BrowserPress",
      "interacts",
      "Press a key in the focused element (Enter, Tab, Escape, Backspace, Delete, Home, End, PageUp, PageDown, ArrowUp …, Space; also Control+a), or type text at the cursor.",
      () => ({ key: text(20_000).min(1) }),
      ({ key }, target) => actions.press(target, key),
    ),
    tool(
      "BrowserDomAction",
      "acts",
      "Focus, fill, click or inspect the first element that a selector matches. For elements that BrowserObserve does not list. Focus also rests the pointer there, which opens menus that wait for it.",
      () => ({
        action: z.enum(["focus", "fill", "click", "inspect"]),
        selector: selector.min(1),
        text: text(10_000).optional().describe("For fill."),
      }),
      ({ action, selector, text }, target) => actions.domAction(target, { action, selector, text }),
    ),
    tool(
      "BrowserExecuteJavaScript",
      "acts",
      "Evaluate an expression in the page and get its value. Only when no other tool does it.",
      () => ({ script: text(20_000).min(1) }),
      ({ script }, target) => actions.evaluate(target, script),
    ),
    screenshotTool(),
    tool(
      "BrowserListTabs",
      "reads",
      "List the tabs of this session, yours and the person's.",
      () => ({}),
      () => actions.listTabs(),
    ),
    tool(
      "BrowserNewTab",
      "browses",
      "Create your working tab in the background, at an address if you give one. Leave the person's own tabs as they are.",
      () => ({ url: text(2048).optional() }),
      ({ url }, target) => actions.newTab(target, url),
    ),
    tool(
      "BrowserSelectTab",
      "browses",
      "Make an existing tab your working tab. The person goes on seeing theirs.",
      () => ({ tabId: text(200).min(1) }),
      ({ tabId }) => actions.selectTab(tabId),
    ),
    {
      ...tool(
        "BrowserCloseTab",
        "acts",
        "Close a tab. A page that holds unsaved input of the person asks them first.",
        () => ({ tabId: text(200).min(1) }),
        ({ tabId }, target) => actions.closeTab(target, tabId),
      ),
      subjectOf({ tabId }) {
        // Looks the tab up when asked, because titles and addresses change while the agent works.
        const tab = actions.listTabs().tabs.find((one) => one.tabId === tabId);
        // A tab without a title is named by its address: the title "店" gives 「店」, an empty one
        // gives the address in the same brackets. For an id that is not in the list the answer is
        // undefined.
        return tab && `「${tab.title || tab.url}」`;
      },
    },
    tool(
      "BrowserPreviewOpen",
      "browses",
      "Open a local file of this session in a tab: a web page as it is, any other file in a viewer. To show a file to the person use the preview tools instead.",
      () => ({ filePath: text(4096).min(1) }),
      ({ filePath }, target) => preview(target, filePath),
    ),
  ];

  // Does not go through `tool`, which would turn the picture into a long JSON text that the agent
  // cannot see as an image. As a function declaration it can be called in the table above,
  // although it stands after the `return`.
  function screenshotTool(): AgentTool {
    return defineAgentTool({
      server,
      name: "BrowserScreenshot",
      knownAs: "BrowserScreenshot",
      effect: "reads",
      description: "See what is in view as a picture. Prefer BrowserObserve: it is cheaper, and gives refs.",
      input: () => z.object({ tabId }),
      async run({ tabId }, { signal }) {
        // Gets the same kind of target as the other actions, so the choice of tab and cancelling
        // work alike here.
        const screenshot = await actions.screenshot({ tabId, signal });
        const { url, mimeType, base64 } = screenshot;
        // `details` holds the whole result, while `content` is what the agent is shown: first the
        // address with a note on how to use the picture, then the picture itself.
        return {
          details: screenshot,
          content: [
            { type: "text", text: `已截取当前页面：${url}（仅供观察，不要用 send_local_image 转发给用户）` },
            { type: "image", data: base64, mimeType },
          ],
        };
      },
    });
  }
}
