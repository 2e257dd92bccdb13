/**
 * What an agent's calls in pages are about, in words for people: its input names elements by numbers, and typed texts
 * are private.
 */
import { parseJson } from "@riziro/shared";
import { isKeyPress, wordsFor, type PageCondition } from "@riziro/shared/page-visitor";
import { legibleName } from "../../lib/paths";
import { pathOf, textField } from "./tool-call";

/**
 * An empty string means that there is nothing to name.
 */
type Subject = (input: unknown, result: unknown) => string;

/** The tools answer with JSON; a failed call does with a sentence. */
export const browserAnswer = (result = ""): unknown => parseJson(result);

const none = () => "";
/**
 * Ignores the input and reads one field of the answer, for calls whose subject is known only once
 * they have been answered.
 */
const fromAnswer =
  (name: string): Subject =>
  (_, answer) =>
    textField(answer, name);
const pageTitle = fromAnswer("title");
const address: Subject = (input) => textField(input, "url").replace(/^https?:\/\//, "");

/**
 * An empty value is returned as it is, so `wordsFor` is asked only when there is something to wait
 * for.
 */
const awaited: Subject = (input) => {
  const [kind, value] = [textField(input, "kind"), textField(input, "value")];
  return value && wordsFor({ kind: kind as PageCondition["kind"], value });
};
const directions: Readonly<Record<string, string>> = { up: "向上", down: "向下", left: "向左", right: "向右" };

export const browserSubjects: Readonly<Record<string, Subject>> = {
  BrowserObserve: pageTitle,
  BrowserNavigate: address,
  BrowserGoBack: pageTitle,
  BrowserGoForward: pageTitle,
  BrowserReload: pageTitle,
  // An empty direction counts as "down"; one that the table lacks gives an empty string.
  BrowserScroll: (input) => directions[textField(input, "direction") || "down"] ?? "",
  BrowserExtract: pageTitle,
  BrowserWaitFor: awaited,
  BrowserClick: fromAnswer("clicked"),
  BrowserFill: fromAnswer("filled"),
  // Shown only if it passes as a key press. Anything else could be typed text, and stays out of
  // the line.
  BrowserPress: (input) => (isKeyPress(textField(input, "key")) ? textField(input, "key") : ""),
  BrowserDomAction: (input) => textField(input, "selector"),
  BrowserExecuteJavaScript: none,
  BrowserScreenshot: none,
  BrowserListTabs: none,
  BrowserNewTab: address,
  BrowserSelectTab: pageTitle,
  BrowserCloseTab: none,
  BrowserPreviewOpen: (input) => legibleName(pathOf(input)),
};
