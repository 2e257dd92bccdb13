/**
 * The team account's service on this machine. The table `routes` is all that Riziro asks of it. Models are answered by a
 * provider on this machine, for credits; it can be slow, refuse, or have a clock of its own.
 */
import { randomUUID } from "node:crypto";
import { request as forward, type IncomingMessage, type ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import { isRecord, parseJson } from "@riziro/shared";
import { WebSocketServer } from "ws";
import { sendJson, startLoopbackServer } from "../testing/loopback-server";

/**
 * JSON from a request, with no promise about its values: check or convert a field before using it.
 */
type Fields = Record<string, unknown>;
/**
 * Without the object a reply has the body {}, except for 204, which has none.
 */
type Answer = readonly [status: number, json?: object];

interface Peer {
  url: string;
  key: string;
}

interface AccountServiceOptions {
  /** Who answers for its models, and draws its pictures. */
  models: Peer;
  /**
   * Without it, requests for pictures are answered with 404.
   */
  pictures?: Peer;
  port?: number;
}

interface Device {
  /** Its place in the account. */
  id: string;
  /**
   * Named by the client and the same at each of its sign-ins, whereas `id` is made here and is
   * what tokens, tickets and revocations refer to.
   */
  deviceId: string;
  deviceName: string;
  platform: string;
  appVersion: string;
  lastUsedAt: number;
}

interface Member {
  userId: string;
  email: string;
  password: string;
  displayName: string;
  membershipTier: string;
  /** Only with a plan does the account pay for models. */
  commercialMode: boolean;
  /**
   * Spending raises `used` and leaves the three sources as they are; the balance is their sum less
   * `used`.
   */
  credits: { package: number; referral: number; purchased: number; used: number };
  devices: Device[];
  keys: { id: string; name: string; key: string; quotaLimit: number | null; createdAt: number }[];
}

/**
 * An access or relay token opens the member routes and the models, a refresh token serves only to
 * get new ones. `slotId` binds it to one device, so that all of a device's tokens can be dropped
 * together.
 */
interface Token {
  member: Member;
  slotId: string;
  kind: "access" | "refresh" | "relay";
  expiresAt: number;
}

interface Order {
  orderId: string;
  member: Member;
  status: "open" | "paid" | "cancelled" | "expired";
  /**
   * Brings what was bought. Placing the order does not call it; `settleOrder` does when the order
   * is paid.
   */
  settle(): void;
  answer: Answer;
}

interface HeardRequest {
  method: string;
  path: string;
  body: Fields;
  /**
   * Stays 0 until the reply has been sent, and for good if the connection breaks before.
   */
  status: number;
}

/** What a member gets for a yuan, in the units in which the service counts. */
const CREDITS_PER_YUAN = 10;
const ANSWER_COSTS = 1;
const INVITATION = "TEAM-2026";
export const EMAIL_CODE = "246810";
export const PLAN_CODE = "WELCOME";

/**
 * A year costs ten months: 29 a month makes 290.
 */
const plan = (monthlyRmb: number, welcomeBonus: number, dailyDrip: number) => ({
  monthlyRmb,
  yearlyRmb: monthlyRmb * 10,
  welcomeBonus,
  dailyDrip,
});
const PLANS = {
  plans: { standard: plan(29, 100, 10), plus: plan(59, 300, 25), pro: plan(129, 900, 60) },
  vip: { price: 199, discount: 0.8, extraDrip: 20 },
};

/**
 * Starts the service and returns its live state with a few controls added. Handlers read that
 * state at each request, so a caller who sets `delayMs`, `clockAheadMs` or a lie changes the
 * answers from then on, without a restart. Nothing is kept on disk.
 */
export async function startAccountService({ models, pictures, port = 0 }: AccountServiceOptions) {
  const state = {
    /** How far its clock is ahead. */
    clockAheadMs: 0,
    lifetimeMs: 3600_000,
    /** How long it thinks before each answer. */
    delayMs: 0,
    maxDevices: 3,
    /** By a part of the path: what is answered in the place of the truth. */
    lies: new Map<string, { status: number; body: object; times?: number }>(),
    requests: [] as HeardRequest[],
    members: new Map<string, Member>(),
    orders: new Map<string, Order>(),
    channels: [
      {
        id: "team-claude",
        name: "团队 Claude",
        provider: "anthropic-compatible",
        baseUrl: models.url,
        apiKey: "sk-for-nobody",
        managedType: "pool",
        familyId: "claude",
        models: [
          { id: "riziro-small", name: "Riziro Small", enabled: true },
          { id: "riziro-large", name: "Riziro Large", enabled: true },
        ],
      },
    ] as Fields[],
  };
  const tokens = new Map<string, Token>();
  const tickets = new Set<string>();
  // From the token of a sent code to the address it was asked for; the code counts for that
  // address alone.
  const otps = new Map<string, string>();
  // Expiry, creation times and the Date header all use this clock, so a client sees one consistent
  // time even when it is ahead.
  const now = () => Date.now() + state.clockAheadMs;

  // What stands in `more` replaces the defaults. An address that is already known gets the new
  // member in place of the old one, so registration checks for it first.
  function addMember(email: string, password: string, more: Partial<Member> = {}): Member {
    const member: Member = {
      userId: randomUUID(),
      email,
      password,
      displayName: email.split("@")[0]!,
      membershipTier: "free",
      commercialMode: true,
      credits: { package: 100, referral: 5, purchased: 0, used: 0 },
      devices: [],
      keys: [],
      ...more,
    };
    state.members.set(email, member);
    return member;
  }

  // Makes a fresh access, refresh and relay token for one device. It drops no older ones: callers
  // run `forgetSlot` first, or both sets would count.
  function issue(member: Member, slotId: string): Fields {
    const give = (kind: Token["kind"]) => {
      const token = `${kind}-${randomUUID()}`;
      tokens.set(token, { member, slotId, kind, expiresAt: now() + state.lifetimeMs });
      return token;
    };
    return {
      accessToken: give("access"),
      refreshToken: give("refresh"),
      relayToken: give("relay"),
      membershipTier: member.membershipTier,
      canSelfConfigApi: true,
      expiresAt: now() + state.lifetimeMs,
      commercialMode: member.commercialMode,
      isAdmin: false,
      userId: member.userId,
      email: member.email,
      displayName: member.displayName,
    };
  }

  function givePlan(member: Member, plan: string): void {
    Object.assign(member, { membershipTier: plan, commercialMode: true });
    // Adds the same 100 for whichever plan, on top of what is left.
    member.credits.package += 100;
  }

  function forgetSlot(slotId: string): void {
    for (const [token, held] of tokens) if (held.slotId === slotId) tokens.delete(token);
  }

  // Signs a member in on a device. The order matters: the device to be revoked leaves first and
  // frees its place, then a known device is looked for, and only a new one is measured against the
  // limit. With three of three places taken, a fourth device gets 409 and the list; when it asks
  // again with `revokeSlotId` from that list, three become two and it is let in.
  function enter(member: Member, given: Fields): Answer {
    const { devices } = member;
    const leaving = devices.findIndex(({ id }) => id === given.revokeSlotId);
    if (leaving >= 0) forgetSlot(devices.splice(leaving, 1)[0]!.id);
    // A known device keeps its place and its slot id, even when the account is full.
    let device = devices.find(({ deviceId }) => deviceId === given.deviceId);
    if (!device) {
      if (devices.length >= state.maxDevices) {
        return [409, { code: "device_limit", error: "已达设备上限", maxDevices: state.maxDevices, devices }];
      }
      const { deviceId, deviceName, platform, appVersion } = given as unknown as Device;
      device = { id: randomUUID(), deviceId, deviceName, platform, appVersion, lastUsedAt: now() };
      devices.push(device);
    }
    // Signing in again ends the tokens that the device had before.
    forgetSlot(device.id);
    return [200, issue(member, device.id)];
  }

  function balanceOf({ credits }: Member): number {
    // Rounded to one decimal, so that sums of fractions show no long tails: 100 + 5 + 0 - 1 gives
    // 104.
    return Math.round((credits.package + credits.referral + credits.purchased - credits.used) * 10) / 10;
  }

  /** The same key is the same order, however often it arrives. */
  function placeOrder(member: Member, key: string | undefined, given: Fields, settle: () => void): Answer {
    // A repeated key returns the stored answer and leaves the new body unread, so a retry cannot
    // order twice. Without a key each request makes a new order.
    const known = key && state.orders.get(key);
    if (known) return known.answer;
    const orderId = `order ${state.orders.size + 1}`;
    const isManual = given.payType === "manual";
    const payInfo = isManual
      ? { method: "manual", adminWechat: "team-admin" }
      : { method: "online", qrcode: `weixin://pay/${encodeURIComponent(orderId)}` };
    const answer: Answer = [200, { orderId, payInfo }];
    // Kept under the client's key if there is one, otherwise under the order's own id. That is why
    // `statusOf` has to search the values.
    state.orders.set(key ?? orderId, { orderId, member, status: "open", settle, answer });
    return answer;
  }
  const statusOf = (orderId: string | null): Answer => {
    const order = [...state.orders.values()].find((one) => one.orderId === orderId);
    return order ? [200, { orderId, status: order.status }] : [404, { error: "没有这笔订单" }];
  };

  // A missing field and one that is no text both give "", so callers compare without checking
  // types.
  const fromBody = (body: Fields, name: string) =>
    typeof body[name] === "string" ? (body[name] as string).trim() : "";

  interface Asked {
    body: Fields;
    query: URLSearchParams;
    /** What stands for ":id" in the path. */
    id: string;
    key: string | undefined;
  }

  /** For anybody. */
  const openRoutes: Record<string, (asked: Asked) => Answer> = {
    "GET /v1/auth/registration-options": () => [200, { emailOtp: true }],
    "POST /v1/feedback": () => [200, {}],
    "POST /v1/auth/login": ({ body }) => {
      const member = state.members.get(fromBody(body, "email"));
      return member?.password === body.password ? enter(member!, body) : [401, { error: "unauthorized" }];
    },
    "POST /v1/auth/register-otp/send": ({ body }) => {
      const otpToken = randomUUID();
      otps.set(otpToken, fromBody(body, "email"));
      return [200, { otpToken, resendAfterSec: 30 }];
    },
    "POST /v1/auth/register-otp/verify": ({ body }) => {
      // Three things must fit: the token is known, it was made for this address, and the code is
      // right.
      const isRight = otps.get(fromBody(body, "otpToken")) === fromBody(body, "email") && body.code === EMAIL_CODE;
      return isRight ? [200, { verified: true }] : [400, { error: "验证码不正确" }];
    },
    "POST /v1/auth/register": ({ body }) => {
      const email = fromBody(body, "email");
      const isInvited = body.inviteCode === INVITATION;
      const isVerified = otps.get(fromBody(body, "otpToken")) === email && body.emailOtp === EMAIL_CODE;
      // Either the invitation or a verified address is enough. Both checks come before the
      // question whether the address is taken.
      if (!isInvited && !isVerified) return [403, {}];
      if (state.members.has(email)) return [409, {}];
      const member = addMember(email, String(body.password), { displayName: fromBody(body, "displayName") });
      // Who comes by an address alone gets an account that does not pay for models.
      member.commercialMode = isInvited;
      const [status, json] = enter(member, body);
      return [status, { ...(json as Fields), ...(isInvited && { joinedWorkspace: "演示团队" }) }];
    },
    "POST /v1/auth/refresh": ({ body }) => {
      const token = fromBody(body, "refreshToken");
      const held = tokens.get(token);
      // A refresh token serves once.
      if (!held || held.kind !== "refresh") return [401, { error: `unknown token ${token}` }];
      // Drops the used refresh token along with the access and relay tokens of the same device,
      // before new ones are made for that slot.
      forgetSlot(held.slotId);
      const { userId: _, email: _1, displayName: _2, ...renewed } = issue(held.member, held.slotId);
      return [200, renewed];
    },
  };

  /** For members. */
  const routes: Record<string, (member: Member, asked: Asked, slotId: string) => Answer> = {
    "POST /v1/auth/logout": ({ devices }, { body }) => {
      const place = devices.findIndex(({ deviceId }) => deviceId === body.deviceId);
      // Takes the device out of the list and ends its tokens. A device that is not in the list
      // gets 204 as well, so signing out can be repeated.
      if (place >= 0) forgetSlot(devices.splice(place, 1)[0]!.id);
      return [204];
    },
    "GET /v1/auth/devices": ({ devices }) => [200, { devices }],
    "DELETE /v1/auth/devices/:id": ({ devices }, { id }) => {
      const place = devices.findIndex((device) => device.id === id);
      if (place < 0) return [404, {}];
      forgetSlot(id);
      devices.splice(place, 1);
      return [204];
    },
    "POST /v1/account/remote-relay/tickets": ({ devices }, { body }) => {
      // The slot must be one of this member's devices, by its `id` and not its `deviceId`.
      if (!devices.some(({ id }) => id === body.deviceSlotId)) return [400, {}];
      const ticket = `ticket-${randomUUID()}`;
      tickets.add(ticket);
      return [200, { ticket, expiresAt: now() + 60_000 }];
    },
    "GET /v1/account/channels": ({ commercialMode }) => [200, { commercialMode, channels: state.channels }],
    "GET /v1/account/channels/health": () => {
      // One sample for each of the last 24 minutes, with a failure at index 7. 23 of 24 make 95.8
      // percent, which the availability below gives as 96.
      const samples = Array.from({ length: 24 }, (_, index) => ({
        status: index === 7 ? "failure" : "success",
        createdAt: now() - index * 60_000,
        durationMs: 900,
      }));
      const health = { availability: 96, sampleCount: 24, avgLatencyMs: 900, updatedAt: now(), samples };
      const channels = state.channels.map(({ id, models }) => ({
        channelId: id,
        models: (models as Fields[]).map((model) => ({ modelId: model.id, ...health })),
      }));
      return [200, { channels }];
    },
    "GET /v1/account/credits": (member) => {
      const { credits, membershipTier } = member;
      return [
        200,
        {
          balance: balanceOf(member),
          lifetimeConsumed: credits.used,
          membershipTier,
          isVip: false,
          multiplier: 1,
          balancePackage: credits.package,
          balanceReferral: credits.referral,
          balancePurchased: credits.purchased,
          cycleSummary: { totalAllocated: 100 },
          inviteCode: INVITATION,
          subscription: null,
          entitlements: null,
        },
      ];
    },
    "GET /v1/account/credits/usage": ({ credits }) => [
      200,
      {
        logs: Array.from({ length: Math.min(credits.used, 30) }, (_, index) => ({
          id: String(index),
          createdAt: now() - index * 60_000,
          modelId: "riziro-small",
          amount: ANSWER_COSTS,
        })),
      },
    ],
    "GET /v1/account/credits/usage-by-model": ({ credits }) => [
      200,
      credits.used > 0 ? [{ modelId: "riziro-small", requests: credits.used, amount: credits.used }] : [],
    ],
    "POST /v1/account/subscription/claim-drip": (member) => {
      member.credits.package += 10;
      return [200, { amount: 10 }];
    },
    "GET /v1/account/credits/recharge-config": () => [
      200,
      { amounts: [10, 50, 100], creditsPerRmb: CREDITS_PER_YUAN, payTypes: ["wxpay", "manual"] },
    ],
    "GET /v1/account/config/plans": () => [200, PLANS],
    "POST /v1/account/redeem": (member, { body }) => {
      if (body.code !== PLAN_CODE) return [404, { error: "兑换码无效或已使用" }];
      givePlan(member, "standard");
      return [200, {}];
    },
    "POST /v1/account/credits/recharge": (member, { key, body }) =>
      placeOrder(member, key, body, () => (member.credits.purchased += Number(body.amountRmb) * CREDITS_PER_YUAN)),
    "GET /v1/account/credits/recharge/status": (_, { query }) => statusOf(query.get("orderId")),
    "POST /v1/account/subscription/purchase": (member, { key, body }) =>
      placeOrder(member, key, body, () => givePlan(member, String(body.plan))),
    "GET /v1/account/subscription/purchase/status": (_, { query }) => statusOf(query.get("orderId")),
    "GET /v1/account/api-keys": ({ keys }) => [
      200,
      { keys: keys.map(({ key, ...shown }) => ({ ...shown, quotaUsed: 0, preview: `sk-…${key.slice(-4)}` })) },
    ],
    "POST /v1/account/api-keys": ({ keys }, { body }) => {
      const made = { id: randomUUID(), name: fromBody(body, "name"), key: `sk-${randomUUID()}`, createdAt: now() };
      keys.push({ ...made, quotaLimit: body.quotaLimit as number | null });
      // The whole key is shown in this answer; the list gives only its last four characters.
      return [200, keys.at(-1)];
    },
    "PATCH /v1/account/api-keys/:id": ({ keys }, { id, body }) => {
      const key = keys.find((one) => one.id === id);
      if (!key) return [404, {}];
      // Replaces both fields at once: a request without a name leaves an empty one.
      Object.assign(key, { name: fromBody(body, "name"), quotaLimit: body.quotaLimit });
      return [200, {}];
    },
    "DELETE /v1/account/api-keys/:id": ({ keys }, { id }) => {
      const place = keys.findIndex((key) => key.id === id);
      if (place < 0) return [404, {}];
      keys.splice(place, 1);
      return [204];
    },
  };

  // Turns a path with an id into the name used in the table: "DELETE /v1/auth/devices/abc" becomes
  // "DELETE /v1/auth/devices/:id". A name without a last part, such as "GET /v1/auth/devices",
  // stays as it is. A new route with an id needs its path added here.
  const withId = (name: string) => name.replace(/^(\w+ \/v1\/(?:auth\/devices|account\/api-keys)\/)[^/]+$/, "$1:id");

  /** To whom a question for a model, or for a picture, is passed on, and where there. */
  function peerFor(path: string, body: Fields): (Peer & { path: string }) | undefined {
    const asked = path.slice("/v1/proxy".length);
    // Pictures keep their full path, with "/v1/proxy" in front.
    if (asked.startsWith("/images/")) return pictures && { ...pictures, path };
    if (asked === "/messages") return { ...models, path: "/v1/messages" };
    // The body decides between the two: one with `input` goes to the responses path, any other to
    // chat completions.
    if (asked === "/chat") return { ...models, path: body.input ? "/v1/responses" : "/v1/chat/completions" };
    // Keeps the known end of a longer path, with its query: "/x/messages/count_tokens?a=1" goes to
    // "/v1/messages/count_tokens?a=1". A path without such an end is passed on as it is.
    const [known] = /(?:messages|chat\/completions|responses)(?:\/count_tokens)?(?:\?.*)?$/.exec(asked) ?? [];
    return { ...models, path: known ? `/v1/${known}` : asked };
  }

  async function passOn(request: IncomingMessage, response: ServerResponse, bytes: Buffer, member: Member) {
    // Counting tokens is answered even with an empty balance and costs nothing.
    const isFree = request.url!.includes("count_tokens");
    if (!isFree && balanceOf(member) < ANSWER_COSTS) {
      return sendJson(response, 402, { error: { message: "预扣费失败：平台额度不足" } });
    }
    // The parsed body serves only to choose the way; the provider gets the bytes as they came, so
    // the content length in the headers still fits.
    const peer = peerFor(request.url!, parse(bytes));
    if (!peer) return sendJson(response, 404, {});
    // The member's credentials stop here and the provider's own key takes their place. Host and
    // connection belong to the caller's connection, not to the next one.
    const { authorization: _, "x-api-key": _1, host: _2, connection: _3, ...headers } = request.headers;
    const sent = forward(peer.url + peer.path, {
      method: request.method,
      headers: { ...headers, authorization: `Bearer ${peer.key}` },
    });
    sent.on("response", (answer) => {
      // Charged as soon as the provider answers 200, before the body has run through. A refusal
      // passes to the caller and costs nothing.
      if (answer.statusCode === 200 && !isFree) member.credits.used += ANSWER_COSTS;
      answer.pipe(response.writeHead(answer.statusCode!, answer.headers));
    });
    // With no provider to answer, the caller's connection breaks and gets no status.
    sent.on("error", () => response.destroy());
    // A caller who leaves in the middle also ends the request to the provider.
    response.on("close", () => sent.destroy());
    sent.end(bytes);
  }

  // Takes each request through a fixed order: it is noted, delayed, perhaps answered with a lie,
  // then tried as an open route, and only then asked for a token. So a lie can stand in for any
  // path, also one that needs a sign-in.
  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = "", url: path = "", headers } = request;
    const address = new URL(path, "http://localhost");
    const bytes = await buffer(request);
    const body = parse(bytes);
    // Node would otherwise write the machine's own time, which differs from `now` when the clock
    // is ahead.
    response.sendDate = false;
    response.setHeader("date", new Date(now()).toUTCString());
    const heard: HeardRequest = { method, path, body, status: 0 };
    // Noted before the delay, so a request that is still waiting can already be seen.
    state.requests.push(heard);
    response.on("finish", () => (heard.status = response.statusCode));
    if (state.delayMs > 0) await wait(state.delayMs);

    // The first entry whose part occurs in the path or its query wins, in the order in which they
    // were set.
    const [part, lie] = [...state.lies].find(([part]) => path.includes(part)) ?? [];
    if (part !== undefined && lie) {
      // With `times` 2 the first request leaves 1, the second reaches 0 and removes the entry, and
      // the third gets the truth. Without `times` it stays until somebody deletes it.
      if (lie.times !== undefined && --lie.times <= 0) state.lies.delete(part);
      return sendJson(response, lie.status, lie.body);
    }
    const name = withId(`${method} ${address.pathname}`);
    const asked: Asked = {
      body,
      query: address.searchParams,
      id: decodeURIComponent(address.pathname.split("/").at(-1)!),
      key: headers["idempotency-key"]?.toString(),
    };
    const reply = ([status, json]: Answer) =>
      status === 204 ? void response.writeHead(204).end() : sendJson(response, status, json ?? {});
    if (openRoutes[name]) return reply(openRoutes[name](asked));

    const sent = headers.authorization?.replace(/^Bearer /, "") ?? "";
    const token = tokens.get(sent);
    const isValid = token && token.kind !== "refresh" && token.expiresAt > now();
    // What is no valid token may still be one of the members' own API keys. An expired token or a
    // refresh token matches neither and ends in 401.
    const member = isValid
      ? token.member
      : [...state.members.values()].find(({ keys }) => keys.some(({ key }) => key === sent));
    if (!member) return sendJson(response, 401, { error: { message: `relay 令牌无效: ${sent}` } });
    if (path.startsWith("/v1/proxy/")) return passOn(request, response, bytes, member);
    // Whoever comes with an API key has no token and thus no device slot. Such a caller reaches
    // the models above, but gets 404 for the routes of the account.
    const route = token && routes[name];
    return route ? reply(route(member, asked, token.slotId)) : sendJson(response, 404, { error: "没有这个接口" });
  }

  const server = await startLoopbackServer(answer, { port });

  /** Beside the service lies its relay. Each desktop comes with a ticket; a phone is whoever holds the other end here. */
  const relayed: { send(frame: Fields): void; frames: Fields[] }[] = [];
  new WebSocketServer({ server: server.server }).on("connection", (socket) => {
    // Filled from the moment of connection and handed over with the ticket, so frames that arrive
    // earlier are in the list too.
    const frames: Fields[] = [];
    socket.on("message", (data) => {
      const frame = parse(data as Buffer);
      if (frame.kind !== "relay_auth") return void frames.push(frame);
      // The list `relayed` gets an entry only after a known ticket; any other closes the socket.
      if (!tickets.has(String(frame.ticket))) return socket.close(4001, "unknown ticket");
      relayed.push({ frames, send: (sent) => socket.send(JSON.stringify(sent)) });
    });
  });
  // Adds to `state` itself and does not copy it, which keeps the caller's object and the handlers'
  // the same.
  return Object.assign(state, {
    url: server.url,
    relayUrl: `ws://${server.host}/remote/ws`,
    relayed,
    addMember,
    /** What a member holds is worth nothing from now on, as after a sign-out elsewhere. Without "all" it can be renewed. */
    revoke(which: "access" | "all"): void {
      // "access" also takes the relay tokens and leaves the refresh tokens. API keys are not in
      // this map and go on working.
      for (const [token, { kind }] of tokens) if (which === "all" || kind !== "refresh") tokens.delete(token);
    },
    /** Whoever has ordered last has paid, or has left it. */
    settleOrder(status: "paid" | "cancelled" | "expired"): void {
      // The map keeps the order of insertion, so the last value is the newest order. At least one
      // must have been placed.
      const order = [...state.orders.values()].at(-1)!;
      order.status = status;
      // A paid recharge of 50 yuan adds 500 credits here; the other two outcomes change only the
      // status.
      if (status === "paid") order.settle();
    },
    close: server.close,
  });
}

/**
 * A body that is not a JSON object, such as a list, counts as {}, so handlers can read fields
 * without checking first.
 */
function parse(bytes: Buffer): Fields {
  const value = parseJson(String(bytes));
  return isRecord(value) ? value : {};
}
