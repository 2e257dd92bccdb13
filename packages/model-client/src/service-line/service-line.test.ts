/*
 * Sends requests through serviceLine to a client that hands out prepared answers in order, then
 * compares the outcome with the bodies that really went out. The client does not look at what it
 * is sent, so the order of answers has to fit the expected repetitions. Which models are blind or
 * suspected, and which pictures were refused, is remembered at module level beyond a single test.
 * The tests with pictures therefore use model names of their own, as the address is the same for
 * all of them.
 */
import { Readable } from "node:stream";
import { formAnswer, type HttpClient } from "@riziro/desktop/network";
import type { ServiceRefusal } from "@riziro/shared/failures";
import { expect, test } from "vitest";
import { serviceLine } from ".";

/** Answers one request after another, and notes what was sent. */
function service(...answers: [status: number, text: string | Uint8Array, type?: string][]) {
  const sent: string[] = [];
  const send: HttpClient["send"] = async ({ body }) => {
    sent.push(String(body));
    // When the answers have run out, taking undefined apart throws, so a request too many does not
    // pass for an answered one.
    const [status, text, type] = answers.shift()!;
    // GOOD is declared further down. That works because this generator runs only within tests,
    // after the whole module has been evaluated.
    const pieces = (async function* () {
      if (text === GOOD) yield Buffer.from("\n"); // some send empty lines while they think
      yield Buffer.from(text as string);
    })();
    return formAnswer({ status, headers: { "content-type": type } }, pieces);
  };
  const line = serviceLine({ send } as HttpClient);
  async function ask(model: string, ...content: object[]) {
    const body = JSON.stringify({ model, messages: [{ role: "user", content }] });
    // A refusal may arrive as an answer or as a thrown failure. Both become a pair of status and
    // words, so the tests can compare them alike.
    try {
      const answer = await line.send({ url: "https://a.test/v1/messages", method: "POST", body });
      return [answer.status, (await answer.readText(1000)).text];
    } catch (error) {
      const { status, words } = (error as ServiceRefusal).failure;
      return [status, words];
    }
  }
  return { ask, sent, line };
}

// The send resolves, since content has already come by then. The failure can only show while the
// text is read.
test("who breaks off an answer in words that tell nothing had understood the request", async () => {
  const { line } = service([200, 'data: {"choices":[{"delta":{"content":"好"}}]}\n\ndata: {"error":"EOF"}\n\n']);
  const answer = await line.send({ url: "https://a.test/v1/chat/completions", method: "POST", body: "{}" });
  await expect(answer.readText(1000)).rejects.toMatchObject({ failure: { kind: "failing", words: "EOF" } });
});

test.each([
  ['{"status":"fail","reason":"余额不足"}', "no-money"],
  ["event: error\ndata: 余额不足\n\n", "no-money"],
  ["id:1\nevent:error\n:HTTP_STATUS/429\ndata:服务器正忙，请稍后\n\n", "busy"],
])("who says %j in the place of an answer has refused", async (said, kind) => {
  const { line } = service([200, said]);
  const request = { url: "https://a.test/v1/chat/completions", method: "POST" as const, body: '{"stream":true}' };
  // Chained, so that it does not matter whether the send or the reading rejects.
  const answer = line.send(request).then((given) => given.readText(1000));
  await expect(answer).rejects.toMatchObject({ failure: { kind, words: expect.stringMatching(/余额|正忙/) } });
});

const GOOD = '{"text":"好"}';
const pictureOf = (data: string) => ({ type: "image", source: { type: "base64", data } });
const picture = pictureOf("AAAA");
const text = { type: "text", text: "看" };

// Words that say it outright make the model blind after one refusal: picture, repetition without,
// then none. Unexplained words only make it suspected, and a second refused picture is needed,
// which gives five requests for three questions.
test.each<[string, string, boolean[]]>([
  ["says so", "unknown variant `image_url`", [true, false, false]],
  ["has refused two of them without a reason", "参数有误", [true, false, true, false, false]],
])("a model that cannot see and %s is asked without pictures from then on, and is told", async (model, words, seen) => {
  const { ask, sent } = service(...seen.map((isSeen): [number, string] => (isSeen ? [400, words] : [200, GOOD])));
  // The number makes each picture a new one. The same picture refused twice would not count
  // against the model.
  while (sent.length < seen.length)
    expect(await ask(model, text, pictureOf(`AAAA${sent.length}`))).toEqual([200, GOOD]);
  expect(sent.map((body) => body.includes("AAAA"))).toEqual(seen);
  // Once the picture has become text, all parts are plain text and are joined into one string with
  // an empty line between. In the JSON that line is written as escapes.
  expect(sent[1]).toMatch(/看\\n\\n\[这里有一张图片，但模型服务没有接受/);
});

// Words about one picture outweigh those about none: "does not support images larger than 5 MB"
// fits both lists, and "larger" keeps the model seeing. Words that only mention pictures, or
// refuse the content, do not make it suspected either.
test.each([
  ["No endpoints found that support image input", "none"],
  ["Invalid content type. image_url is only supported by certain models.", "none"],
  ["image input is not supported - hint: you may need to provide the mmproj", "none"],
  ["This model doesn't support the image content block that you provided", "none"],
  ["Qwen3-8B is not a multimodal model", "none"],
  ["At most 0 image(s) may be provided in one request", "none"],
  ["该模型不支持图片输入", "none"],
  ["当前模型暂不支持视觉理解", "none"],
  ["图片输入格式/解析错误", "others"],
  ["不支持图片格式 image/avif", "others"],
  ["图片过大", "others"],
  ["输入内容包含敏感信息", "others"],
  ["The input image may contain sensitive information", "others"],
  ["Provided image is not valid", "others"],
  ["Unable to process input image", "others"],
  ["This model does not support images larger than 5 MB", "others"],
  ["Too many images in request: this model supports up to 5", "others"],
  ["This model does not support multiple images", "others"],
  ["Images are not supported in tool messages", "others"],
  ["Animated GIF images are not supported", "others"],
  ["Image URLs are only allowed for messages with role 'user', but this one has role 'tool'", "others"],
])("a model whose service has refused pictures with %j is shown %s", async (words, shown) => {
  // Three questions take four requests if the first refusal blinds the model, since only that one
  // is repeated. Otherwise the first two are each repeated and the third picture is accepted,
  // which makes five.
  const seen = shown === "none" ? [true, false, false, false] : [true, false, true, false, true];
  const { ask, sent } = service(
    ...seen.map((isSeen, at): [number, string] => (isSeen && at < 4 ? [400, words] : [200, GOOD])),
  );
  for (const data of ["AAAA1", "AAAA2", "AAAA3"]) expect(await ask(words, pictureOf(data))).toEqual([200, GOOD]);
  expect(sent.map((body) => body.includes("AAAA"))).toEqual(seen);
});

test("a picture that was refused stays in its conversation, and keeps no later one from the model", async () => {
  const refusal: [number, string] = [400, "参数有误"];
  const good: [number, string] = [200, GOOD];
  const { ask, sent } = service(refusal, good, refusal, good, refusal, good);
  const refused = pictureOf("AAAA");
  await ask("strict", refused);
  await ask("strict", refused, text);
  await ask("strict", refused, text, pictureOf("BBBB"));
  // Undefined stands for a body without pictures. The second refusal concerns a known picture and
  // raises no new suspicion. In the third question one of two is new, so only the known one is
  // left out before all would be.
  expect(sent.map((body) => body.match(/AAAA|BBBB/g)?.join(" "))).toEqual([
    "AAAA",
    undefined,
    "AAAA",
    undefined,
    "AAAA BBBB",
    "BBBB",
  ]);
});

// The success in between clears the suspicion, and the picture refused later is the same one, so
// it is not new. Either is enough to keep the model from being blind.
test("a relay that has refused once for a reason of its own makes no model blind", async () => {
  const { ask, sent } = service([400, "请重试"], [200, GOOD], [200, GOOD], [400, "请重试"], [200, GOOD], [200, GOOD]);
  while (sent.length < 6) expect(await ask("behind a relay", picture)).toEqual([200, GOOD]);
  expect(sent.map((body) => body.includes("AAAA"))).toEqual([true, false, true, true, false, true]);
});

test.each(["application/json; charset=GBK", "application/json"])(
  "an answer in GBK is read as such: %s",
  async (type) => {
    const [begin, end] = ['{"error":{"message":"', '"}}'];
    // Joined as bytes, because a string would be encoded as UTF-8. Where the type names no
    // charset, the encoding has to be found from the bytes themselves.
    const refusal = Buffer.concat([Buffer.from(begin), Buffer.from([0xc7, 0xb7, 0xb7, 0xd1]), Buffer.from(end)]);
    const { ask } = service([200, refusal, type]);
    expect(await ask("m", text)).toEqual([0, "欠费"]);
  },
);

// In the last question the repetition without the picture fails too, so the picture was not the
// reason. The first refusal is returned, not that of the repetition.
test("one picture that is too large makes no model blind, and a refusal for another reason stays what it is", async () => {
  const { ask, sent } = service(
    [400, "image exceeds 5 MB"],
    [200, GOOD],
    [200, '{"text":"看见了"}'],
    [400, "坏"],
    [400, "仍坏"],
  );
  expect(await ask("seeing", picture)).toEqual([200, GOOD]);
  expect(await ask("seeing", picture)).toEqual([200, '{"text":"看见了"}']);
  expect(await ask("seeing", picture)).toEqual([400, "坏"]);
  expect(sent.map((body) => body.includes("AAAA"))).toEqual([true, false, true, true, false]);
});

test("half of a sign and a zero byte are never sent, and whoever writes of one is left alone", async () => {
  const { ask, sent } = service([200, GOOD]);
  // JSON writes a lone half as an escape, but a typed backslash as two. The pattern takes those
  // two as one escape and leaves the letters behind them alone.
  await ask("m", { type: "text", text: "𠮷".slice(0, 1) + "野家😀\\ud83d" + "😀".slice(1) + "a\0\\u0000" });
  expect((JSON.parse(sent[0]!) as { messages: { content: unknown }[] }).messages[0]!.content).toEqual([
    { type: "text", text: "\ufffd野家😀\\ud83d\ufffda\u2400\\u0000" },
  ]);
});

test.each([
  ['[{"candidates":[1]},\n{"candidates":[2]}]', 'data: {"candidates":[1]}\n\ndata: {"candidates":[2]}\n\n'],
  ['{"candidates":[1]}', 'data: {"candidates":[1]}\n\n'],
  ["<!-- portal --><script>top.location.href='http://10.0.0.1/'</script>", "返回的是网页"],
])("where a stream of Google's was asked for, %s is %s", async (said, heard) => {
  const send = async () => formAnswer({ status: 200, headers: {} }, Readable.from([Buffer.from(said)]));
  const request = { url: "https://a.test/v1beta/models/m:streamGenerateContent", method: "POST", body: "{}" } as const;
  const answer = serviceLine({ send } as unknown as HttpClient).send(request);
  // String turns a rejected send into its message. It would not catch a failure while the text is
  // read, so the web page has to be noticed before that.
  expect(await answer.then(async (given) => (await given.readText(1000)).text, String)).toContain(heard);
});

test.each([
  ["https://a.test/v1", { "x-goog-api-key": "sk-geheim-1234" }],
  ["https://a.test/v1?key=sk-geheim-1234", {}],
])("a stranger's words are told without the key, also where they are cut (%s)", async (url, headers) => {
  // The key takes characters 193 to 206. If the words were cut inside it before it is hidden, the
  // rest would no longer match the key and would be shown.
  const said = `${"嗯".repeat(192)}sk-geheim-1234`;
  const send = async () => formAnswer({ status: 200, headers: {} }, Readable.from([Buffer.from(said)]));
  const answer = serviceLine({ send } as unknown as HttpClient).send({ url, headers, method: "POST", body: "{}" });
  await expect(answer).rejects.toThrow(/^(?!.*sk-).*嗯\*\*\*$/);
});
