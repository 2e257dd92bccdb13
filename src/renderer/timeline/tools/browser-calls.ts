/** What an agent does in pages, in words for people: its input names elements by numbers, and typed texts are private. */
import { parseJson } from "@riziro/shared";
import { isKeyPress, wordsFor, type PageCondition } from "@riziro/shared/page-visitor";
import { nameOf } from "../../lib/paths";
import { pathOf, textField } from "./tool-call";

type Subject = (input: unknown, result: unknown) => string;

/** The tools answer with JSON; a failed call does with a sentence. */
export const browserAnswer = (result = ""): unknown => parseJson(result);

const none = () => "";
const fromAnswer =
  (name: string): Subject =>
  (_, answer) =>
    textField(answer, name);
const pageTitle = fromAnswer("title");
const address: Subject = (input) => textField(input, "url").replace(/^https?:\/\//, "");

const awaited: Subject = (input) => {
  const [kind, value] = [textField(input, "kind"), textField(input, "value")];
  return value && wordsFor({ kind: kind as PageCondition["kind"], value });
};
const directions: Readonly<Record<string, string>> = { up: "向上", down: "向下", left: "向左", right: "向右" };

export const browserCalls: Readonly<Record<string, [deed: string, subject: Subject]>> = {
  BrowserObserve: ["观察页面", pageTitle],
  BrowserNavigate: ["打开网址", address],
  BrowserGoBack: ["后退", pageTitle],
  BrowserGoForward: ["前进", pageTitle],
  BrowserReload: ["刷新页面", pageTitle],
  BrowserScroll: ["滚动页面", (input) => directions[textField(input, "direction") || "down"] ?? ""],
  BrowserExtract: ["提取内容", pageTitle],
  BrowserWaitFor: ["等待", awaited],
  BrowserClick: ["点击", fromAnswer("clicked")],
  BrowserFill: ["填写", fromAnswer("filled")],
  BrowserPress: ["按键输入", (input) => (isKeyPress(textField(input, "key")) ? textField(input, "key") : "")],
  BrowserDomAction: ["按选择器操作", (input) => textField(input, "selector")],
  BrowserExecuteJavaScript: ["执行脚本", none],
  BrowserScreenshot: ["页面截图", none],
  BrowserListTabs: ["列出标签页", none],
  BrowserNewTab: ["新建标签页", address],
  BrowserSelectTab: ["切换标签页", pageTitle],
  BrowserCloseTab: ["关闭标签页", none],
  BrowserPreviewOpen: ["预览本地页面", (input) => nameOf(pathOf(input))],
};
