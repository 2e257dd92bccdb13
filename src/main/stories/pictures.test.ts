/*
 * Plays an agent's whole life with pictures against a local picture service, once on each of two
 * runtimes. The scripted provider decides which tools the agent calls, and the checks then look at
 * what the service was asked, what the model was told and what records the session holds. The
 * steps build on one another: the records of the first drawing turn are what the later fork,
 * rewind and deletion are measured against.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { expect, onTestFinished, test } from "vitest";
import { startPictureService } from "../../../tools/picture-service";
import { pngOf } from "../../../tools/sample-files/png";
import { rewind, startAgentHost, until } from "./test-agent-host";

// The flag decides whether the host starts with a project, so only the run on claude has one.
test.each<[AgentRuntime, boolean]>([
  ["pi", false],
  ["claude", true],
])("an agent on %s draws, changes what it has drawn, and is refused a foreign picture", async (runtime, inProject) => {
  const key = "sk-picture-key";
  const [service, host] = await Promise.all([
    startPictureService({ key }),
    startAgentHost(runtime, inProject ? { project: true } : {}),
  ]);
  // Registered before the first check, so host and service are closed even when a check fails.
  onTestFinished(async () => void (await Promise.all([host.end(), service.close()])));
  const { page, provider, sessionId } = host;
  const call = (input: object) => ({ steps: [{ call: "generate_image", with: input }] });

  // What is there already can be sent without a service; a name says nothing about what a file is.
  writeFileSync(join(host.cwd, "照片.jpg"), pngOf([1, 2, 3], 4, 4));
  const send = (path: string) => ({ steps: [{ call: "send_local_image", with: { path } }] });
  // The running Node binary serves as the foreign file: it exists, but lies outside the session's
  // directory.
  provider.play(send("照片.jpg"), send(process.execPath), { steps: [{ say: "没有画笔" }] });
  await host.turn("把照片发给我");
  // PNG bytes under a .jpg name must reach the model as .png. `[^]*` also crosses line breaks, so
  // the refusal has to come after the picture.
  expect(host.asked().join()).toMatch(/照片\.png[^]*图片路径不在当前会话或用户已授权目录内/);
  expect(host.asked().join()).not.toContain('"name":"generate_image"');
  await page.call("chat-tool:update-credentials", "gpt-image", { apiKey: key, mode: "byok", baseUrl: service.url });
  await page.call("chat-tool:update-state", "gpt-image", { enabled: true });

  writeFileSync(join(host.cwd, "盆.png"), pngOf([1, 2, 3], 4, 4));
  provider.play(
    call({ prompt: "一盆葱", size: "1024x1024" }),
    call({ prompt: "换个盆", useLastGeneratedImage: true }),
    call({ prompt: "用这个盆", referenceImagePaths: ["盆.png"] }),
    call({ prompt: "偷看", referenceImagePaths: [process.execPath] }),
    { steps: [{ say: "好了" }] },
  );
  await host.turn("画一盆葱，再换个盆");

  // Four calls make three requests, since the foreign reference is refused before the service
  // hears of it. Without a picture to start from the path is `generations`, with one it is
  // `edits`.
  expect(service.requests.map(({ path }) => path.split("/").at(-1))).toEqual(["generations", "edits", "edits"]);
  expect(service.requests[2]!.fields["image"]).toBe("盆.png image/png");
  const records = await page.call("agent:list-image-generations", sessionId);
  expect(records).toMatchObject([
    { status: "succeeded", prompt: "一盆葱", mode: "byok", reference: { kind: "none" } },
    { status: "succeeded", reference: { kind: "last_generated", generationId: records[0]!.id } },
    { status: "succeeded", reference: { kind: "paths" } },
    { status: "failed", error: "图片路径不在当前会话或用户已授权目录内" },
  ]);
  // The refused call keeps a record of its own too, so four calls give four different ids.
  expect(new Set(records.map(({ toolCallId }) => toolCallId)).size).toBe(4);
  const [, path] = /文件相对路径：([^。]+)。/.exec(host.asked().join())!;
  expect(existsSync(join(host.cwd, path!))).toBe(true);
  // A PNG's fixed first bytes read `iVBOR` in base64, so this shows that image data comes back.
  expect(await page.call("chat:read-attachment", records[0]!.image!.localPath, sessionId)).toMatch(/^iVBOR/);
  expect(
    host
      .events("image_generation_updated")
      .slice(0, 3)
      .map(({ record }) => record.status),
  ).toEqual(["requesting", "saving", "succeeded"]);

  // Before the fork's cut lies all this, and behind it what follows.
  const upToMessageUuid = (await host.log()).findLast(({ type }) => type === "assistant")!.uuid;
  // A single failure is queued: it meets the next call, and the retry afterwards gets through.
  service.failures.push({ status: 503, message: "画笔断了" });
  provider.play(call({ prompt: "换成陶盆", referenceImagePaths: ["盆.png"] }), { steps: [{ say: "没画成" }] });
  await host.turn("换成陶盆");
  const failed = (await page.call("agent:list-image-generations", sessionId)).at(-1)!;
  expect(failed).toMatchObject({ status: "failed", error: expect.stringContaining("画笔断了") as string });
  const retry = () => page.call("agent:retry-image-generation", sessionId, failed.id);
  await retry();
  // A retry is spent once it has been accepted, not once it has drawn. The first call returns
  // before the picture is there, hence the wait below.
  await expect(retry()).rejects.toThrow("这张图片已经重试过了");
  await until(() => host.events("image_generation_updated").at(-1)?.record.status === "succeeded");
  expect((await page.call("agent:list-image-generations", sessionId)).at(-1)).toMatchObject({
    status: "succeeded",
    retryOf: failed.id,
    toolCallId: failed.toolCallId,
    reference: { kind: "paths" },
  });
  expect(service.requests.at(-1)!.fields["image"]).toBe("盆.png image/png");

  const fork = await page.call("agent:fork-session", { sessionId, upToMessageUuid });
  const passedOn = await page.call("agent:list-image-generations", fork.id);
  // The fork has the four records from before the cut under their old ids, without the failed
  // picture and its retry.
  expect(passedOn.map(({ id }) => id)).toEqual(records.map(({ id }) => id));

  const target = { kind: "session-start" as const };
  const { plan } = await page.call("agent:rewind-prepare", { sessionId, target, mode: "both" });
  expect(JSON.stringify(plan.files)).not.toContain("image");

  // What a rewind has taken back is not the last picture any more.
  await rewind(host, sessionId, upToMessageUuid);
  provider.play(call({ prompt: "再换个盆", useLastGeneratedImage: true }), { steps: [{ say: "好了" }] });
  await host.turn("再换个盆");
  // `records[3]` failed and the retried picture went with the rewind, which leaves `records[2]` as
  // the last one drawn.
  expect((await page.call("agent:list-image-generations", sessionId)).at(-1)).toMatchObject({
    status: "succeeded",
    reference: { kind: "last_generated", generationId: records[2]!.id },
  });

  // The original goes first, so the read below proves that the fork's picture does not depend on
  // it.
  await page.call("agent:delete-session", sessionId);
  expect(await page.call("chat:read-attachment", passedOn[0]!.image!.localPath, fork.id)).toMatch(/^iVBOR/);
});
