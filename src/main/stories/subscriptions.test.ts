/** Subscriptions through the real library, against a stand-in for their services. */
import { readFileSync } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { inspect } from "node:util";
import { expect, onTestFinished, test, vi } from "vitest";
import { startSubscriptionService } from "../../../tools/subscription-service";
import { KEY, endsHeardBy, startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

/**
 * Starts one host whose proxy setting points at the service, which is how requests for chatgpt.com
 * or api.x.ai end up there. `page` and `prompted` stay with the page of this first start, so after
 * `host.restart()` a test has to go through `host.page`.
 */
async function start() {
  const said: unknown[] = [];
  // Spied on before the host starts, so that `said` also holds what is printed during the start.
  for (const level of ["info", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation((...words) => void said.push(...words));
  }
  const host = await startAgentHost("pi");
  const service = await startSubscriptionService({ url: host.provider.url, key: KEY });
  // The default certificates belong to the whole process and are replaced here, not added to, so
  // the old list is kept for the cleanup.
  const trusted = getCACertificates();
  setDefaultCACertificates([readFileSync(service.environment.NODE_EXTRA_CA_CERTS, "utf8")]);
  vi.stubEnv("PI_OAUTH_CALLBACK_HOST", service.environment.PI_OAUTH_CALLBACK_HOST);
  onTestFinished(async () => {
    await host.end();
    service.close();
    setDefaultCACertificates(trusted);
    vi.restoreAllMocks();
  });
  const { page, sessionId } = host;
  await page.call("proxy:update-settings", { enabled: true, mode: "manual", manualUrl: service.proxyUrl });
  await page.call("agent:update-title", sessionId, "订阅");
  // Then the page has loaded, which would end a login.
  await nextTurn();

  // `count` is the total of prompts so far, not of new ones: after one login that was given up,
  // the next waits for 2.
  async function prompted(count: number) {
    await until(() => page.received("channel:login-prompt").length === count);
    return page.received("channel:login-prompt").at(-1)![0];
  }
  async function turn(channelId: string, modelId: string) {
    // Counted before sending, so that the idle of an earlier turn cannot end the wait. A message
    // that the host refuses rejects before any waiting begins.
    const before = host.events("run_idle").length;
    await page.call("agent:send-message", { sessionId, userMessage: "看看目录", channelId, modelId });
    await until(() => host.events("run_idle").length > before);
    return endsHeardBy(page).at(-1)!;
  }
  // With its usual limits `inspect` shortens deep objects, long strings and long arrays, and a
  // token in the part left out would go unnoticed.
  const everythingSaid = () =>
    inspect([said, host.payloads(), readFileSync(host.layout.channelsPath, "utf8")], {
      depth: 20,
      maxStringLength: null,
      maxArrayLength: null,
    });
  return { host, page, service, prompted, turn, everythingSaid };
}

/** The address is the page's wish, and no place for a token. */
const input = { name: "订阅", provider: "custom", baseUrl: "https://elsewhere.example/v1", apiKey: "", enabled: true };

test("ChatGPT: signing in, renewing once however many ask, also in mid-turn, and signing out", async ({ skip }) => {
  skip(Boolean(process.env.ON_CORE), "a Core that has the data renews by itself, and this desktop does not");
  const { host, page, service, prompted, turn, everythingSaid } = await start();
  const models = await page.call("channel:codex-models");
  const modelId = models[0]!.id;
  // Left pending on purpose: a second login is refused for as long as this one waits for the
  // person.
  const givenUp = page.call("channel:codex-login", { ...input, models });
  await prompted(1);
  await expect(page.call("channel:codex-login", { ...input, models })).rejects.toThrow("Codex 登录正在进行");
  // The expectation is attached together with the cancelling, because a rejection that nobody
  // handles yet would fail the run.
  await Promise.all([page.call("channel:codex-login-cancel"), expect(givenUp).rejects.toThrow("登录已取消")]);

  service.lifetimeSeconds = 60;
  const login = page.call("channel:codex-login", { ...input, models });
  await service.agree((await prompted(2)).address);
  const { id } = await login;
  await page.call("channel:update", id, { baseUrl: input.baseUrl });
  // Three askers at once share one renewal: the login issued token 1 and they bring token 2, where
  // separate renewals would make four.
  const quotas = await Promise.all([1, 2, 3].map(() => page.call("channel:get-plan-quota", id)));
  expect(quotas[2]).toMatchObject({ planName: "ChatGPT Plus (Codex)", windows: [{ remainingPercent: 15 }, {}] });
  expect(service.issued).toHaveLength(2);

  await page.call("agent:update-session-openai-thinking", host.sessionId, "high");
  await page.call("agent:update-session-codex-fast-mode", host.sessionId, true);
  // The tool call splits the turn into two requests to the model, which gives the login a chance
  // to be renewed between them.
  host.provider.play({ steps: [{ call: "Bash", with: { command: "ls" } }] }, { steps: [{ say: "是空的" }] });
  expect((await turn(id, modelId)).resultErrors).toBeUndefined();
  const asked = service.requests.filter(({ address }) => address === "chatgpt.com/backend-api/codex/responses");
  // A token of 60 seconds is renewed before each use, so the two requests carry 3 and 4. That they
  // went to chatgpt.com shows that the updated `baseUrl` had no effect.
  expect(asked.map(({ token }) => token)).toEqual([3, 4]);
  expect(asked[0]!.text).toMatch(/"reasoning":\{"effort":"high","summary":"detailed"\}.*"service_tier":"priority"/);

  // Token 4 still has the short life, so the title brings token 5, which lasts an hour. Seeing 5
  // again after the restart shows that the renewed login was stored.
  service.lifetimeSeconds = 3600;
  host.provider.play({ steps: [{ say: "查看目录" }] });
  expect(await page.call("agent:regenerate-title", host.sessionId, id, modelId)).toMatchObject({ title: "查看目录" });
  await host.restart();
  expect(await host.page.call("channel:get-plan-quota", id)).toMatchObject({ supported: true });
  expect(service.requests.at(-1)!.token).toBe(5);

  await host.page.call("channel:update", id, { apiKey: null });
  expect(await host.page.call("channel:get-plan-quota", id)).toMatchObject({ message: "无法读取渠道 API Key" });
  // Refresh tokens may go to the `auth.` addresses and to no other.
  const elsewhere = service.requests.filter(({ address }) => !address.startsWith("auth."));
  expect(inspect(elsewhere, { maxStringLength: null })).not.toContain("refresh-");
  expect(everythingSaid()).not.toMatch(/refresh-[\da-f]{8}|\.signed/);
});

test("xAI: a device code signs in, and a login that was revoked says what to do", async () => {
  const { host, page, service, prompted, turn, everythingSaid } = await start();
  const models = await page.call("channel:xai-models");
  const forgotten = page.call("channel:xai-login", { ...input, models });
  await prompted(1);
  // Reloading the page gives up its waiting login, just as cancelling does.
  await Promise.all([host.desktop.windows.all()[0]!.reload(), expect(forgotten).rejects.toThrow("登录已取消")]);

  const login = page.call("channel:xai-login", { ...input, models, agentExperimentalEnabled: true });
  expect(await prompted(2)).toEqual({ address: "https://auth.x.ai/device", userCode: "WXYZ-1234" });
  // Approved after the prompt has been checked. Token 1 lives for one second, so the turn below
  // already goes out with token 2.
  Object.assign(service, { isDeviceApproved: true, lifetimeSeconds: 1 });
  const { id } = await login;

  host.provider.play({ steps: [{ say: "你好" }] });
  expect((await turn(id, models[0]!.id)).resultErrors).toBeUndefined();
  expect(service.requests.at(-1)).toMatchObject({ address: "api.x.ai/v1/responses", token: 2 });

  service.refusesTokens = true;
  // Whether the turn rejects or ends with an error does not matter here, since the message is read
  // from the log.
  await turn(id, models[0]!.id).catch(() => {});
  expect(JSON.stringify((await host.log()).findLast((one) => "_errorCode" in one))).toMatch(
    /不再接受这次登录，请重新登录/,
  );

  service.usable.clear();
  // This time the message itself is refused, so the error reaches the caller and not the log.
  await expect(turn(id, models[0]!.id)).rejects.toThrow("xAI 登录凭据无效或缺失，请重新登录");
  expect(everythingSaid()).not.toMatch(/refresh-[\da-f]{8}|\.signed/);
});
