import { formAnswer, type HttpClient } from "@riziro/desktop/network";
import { expect, test } from "vitest";
import { serviceLine } from ".";

/** Answers one request after another, and notes what was sent. */
function service(...answers: [status: number, text: string][]) {
  const sent: string[] = [];
  const send: HttpClient["send"] = async ({ body }) => {
    sent.push(String(body));
    const [status, text] = answers.shift()!;
    const pieces = (async function* () {
      yield Buffer.from(text);
    })();
    return formAnswer({ status, headers: {} }, pieces);
  };
  const line = serviceLine({ send } as HttpClient);
  async function ask(model: string, ...content: object[]) {
    const body = JSON.stringify({ model, messages: [{ role: "user", content }] });
    const answer = await line.send({ url: "https://a.test/v1/messages", method: "POST", body });
    return [answer.status, (await answer.readText(1000)).text];
  }
  return { ask, sent };
}

const picture = { type: "image", source: { type: "base64", data: "AAAA" } };
const text = { type: "text", text: "看" };

test.each([
  ['{"error":{"message":"Overloaded","code":529}}', 529],
  ['{"type":"error","error":{"type":"rate_limit_error","message":"slow"}}', 429],
  ['{"base_resp":{"status_code":1008,"status_msg":"insufficient balance"}}', 402],
  ['{"code":500,"msg":"404 NOT_FOUND","success":false}', 500],
  ['data: {"error":{"message":"Provider returned error","code":502}}\n\n', 502],
  ['event: error\ndata: {"type":"error","error":{"type":"overloaded_error","message":"Overloaded"}}\n\n', 529],
  ['{"id":"r","error":null,"output":[]}', 200],
  ['data: {"choices":[]}\n\n', 200],
])("%s is an answer with status %i", async (answer, status) => {
  expect((await service([200, answer]).ask("m", text))[0]).toBe(status);
});

test("a model that cannot see is asked without pictures, at once from the second time on, and is told", async () => {
  const { ask, sent } = service([400, "参数有误"], [200, "好"], [200, "又好"]);
  expect([await ask("blind", text, picture), await ask("blind", picture)]).toEqual([
    [200, "好"],
    [200, "又好"],
  ]);
  expect(sent.map((body) => body.includes("AAAA"))).toEqual([true, false, false]);
  expect(sent[1]).toMatch(/看\\n\\n\[这里有一张图片，但你所用的模型服务不接受图片/);
});

test("one picture that is too large makes no model blind, and a refusal for another reason stays what it is", async () => {
  const { ask, sent } = service([400, "image exceeds 5 MB"], [200, "好"], [200, "看见了"], [400, "坏"], [400, "仍坏"]);
  expect(await ask("seeing", picture)).toEqual([200, "好"]);
  expect(await ask("seeing", picture)).toEqual([200, "看见了"]);
  expect(await ask("seeing", picture)).toEqual([400, "坏"]);
  expect(sent.map((body) => body.includes("AAAA"))).toEqual([true, false, true, true, false]);
});

test("a context that is too long is called so in the words that libraries know", async () => {
  const refused = await service([400, '{"error":{"message":"Prompt 超长"}}']).ask("m", text);
  expect(refused).toEqual([400, expect.stringContaining('"prompt is too long: Prompt 超长"')]);
});
