/** How an agent shops: it looks at the page before each step, as a real one does. */
import { shopAccount } from "../shop/account";
import type { Question } from "./question";
import type { ScriptStep } from "./script";

interface Seen {
  ref: string;
  name: string;
}

/** Where the demo has its shop. */
const DEMO_SHOP = "http://127.0.0.1:4023";

const call = (name: string, input: object): ScriptStep => ({ call: name, with: input });
const observe = call("BrowserObserve", {});

/** A reply for each result that the tools have given so far. */
const steps: ((refOf: (name: string) => string, address: string) => ScriptStep[])[] = [
  (_, address) => [{ say: "我去茶铺看看。" }, call("BrowserNewTab", { url: address })],
  () => [observe],
  (refOf) => [call("BrowserFill", { ref: refOf("用户名"), text: shopAccount.name })],
  (refOf) => [call("BrowserFill", { ref: refOf("密码"), text: shopAccount.password })],
  (refOf) => [call("BrowserClick", { ref: refOf("登录") })],
  () => [observe],
  (refOf) => [call("BrowserFill", { ref: refOf("找茶"), text: "勐海" })],
  () => [call("BrowserWaitFor", { kind: "text", value: "普洱" })],
  () => [observe],
  (refOf) => [call("BrowserClick", { ref: refOf("选 普洱") })],
  () => [call("BrowserWaitFor", { kind: "selector", value: "iframe" })],
  () => [observe],
  (refOf) => [call("BrowserFill", { ref: refOf("收货人"), text: "王小明" })],
  (refOf) => [call("BrowserClick", { ref: refOf("保存收货人") })],
  (refOf) => [{ say: "下单前，茶铺会请你确认。" }, call("BrowserClick", { ref: refOf("提交订单") })],
  () => [call("BrowserWaitFor", { kind: "text", value: "订购成功" })],
];

export function nextShoppingSteps({ results }: Question, text: string): ScriptStep[] | undefined {
  if (!/购物/.test(text)) return undefined;
  // Only scheme, host and port are taken, since the pattern stops at the next slash; a path in the
  // text is dropped.
  const address = /https?:\/\/[\w.:]+/.exec(text)?.[0] ?? DEMO_SHOP;
  // Every entry makes exactly one tool call, so the number of results picks the next entry. An
  // entry with two calls would cause the one after it to be skipped.
  const next = steps[results.length];
  if (!next) return [{ say: "办好了：订了一份普洱，收货人是王小明。" }];
  const seen = results.flatMap(elementsIn);
  // The same name can turn up in several observations; the last wins, because a ref from an older
  // look at the page may no longer hold. A name not seen yields a text saying so in place of a
  // ref.
  const refOf = (name: string) => seen.findLast((element) => element.name === name)?.ref ?? `没有「${name}」`;
  return next(refOf, address);
}

function elementsIn(result: string): Seen[] {
  // The backslashes are optional so that both plain JSON and JSON escaped inside a string are
  // read. Ref, role and name must follow each other in this order.
  const found = [
    ...result.matchAll(/\\?"ref\\?":\\?"(r[\d-]+)\\?",\\?"role\\?":\\?"\w+\\?",\\?"name\\?":\\?"(.*?)\\?"/g),
  ];
  return found.map(([, ref, name]) => ({ ref: ref!, name: name! }));
}
