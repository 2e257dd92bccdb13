/*
 * Plays a remote Core that guards its profile and asks it through the same messages that a page
 * sends. The fake Core reads its password and generation from one mutable object, so changing a
 * field stands for a new password or a new connection. The steps build on each other: what is
 * remembered after one request decides the outcome of the next.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { coreScopeKey } from "@riziro/shared/core-target";
import type { RequestName } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { answeredByOwner } from "./answered-by-owner";
import { CoreClientError } from "./connection";
import { createProfileAccess } from "./profile-access";
import type { CoreCall } from "./wire/calls";
import type { CoreClient, CoreTargets } from "./selection";

test("another device unlocks a Core's profile once for each connection, and a password that no longer holds is forgotten", async () => {
  const core = { password: "芝麻", generation: 0 };
  const client: CoreClient = {
    capabilities: [],
    async ask({ body }: CoreCall) {
      const { operation, profilePassword } = body as { operation: string; profilePassword?: string };
      if (operation === "getProfileAccessState") return { owner: false, configured: true };
      // No password gives REQUIRED and a wrong one DENIED; only the second makes the desktop
      // forget what it remembered.
      const refusal = !profilePassword ? "REQUIRED" : profilePassword !== core.password && "DENIED";
      if (refusal) throw new CoreClientError("请输入密码", 400, `PROFILE_ACCESS_${refusal}`);
      return { userName: "小林" };
    },
  };
  const targets: CoreTargets = {
    selection: () => ({ targetId: "t", generation: core.generation, owner: "remote-core", coreId: "c", client }),
    snapshot: () => ({ currentId: "t", generation: core.generation, targets: [] }),
  };
  const desktop = createMemoryDesktop();
  const { page } = await desktop.windows.open({ address: "app:///index.html" });
  const messages = answeredByOwner(desktop.messages, targets, { answers: createProfileAccess(targets) });
  // Rejects if it is ever reached: with a remote Core selected, these requests must be answered by
  // the profile access instead.
  const here = () => Promise.reject(new Error("answered by the desktop"));
  for (const name of ["get", "get-access-state", "unlock"] as const) messages.handle(`user-profile:${name}`, here);
  // The scope is built at each call, so a request carries the generation that is current at that
  // moment.
  const ask = (name: RequestName, ...args: unknown[]) =>
    (page.call as (name: string, ...args: unknown[]) => Promise<unknown>)(name, ...args, {
      [coreScopeKey]: { targetId: "t", generation: core.generation },
    });

  expect(await ask("user-profile:get-access-state")).toEqual({
    supported: false,
    configured: true,
    reason: "restricted",
  });
  await expect(ask("user-profile:get")).rejects.toThrow("PROFILE_ACCESS_REQUIRED: 请输入密码");
  // Refused on this desktop before the Core is asked, which is why the text differs from the fake
  // Core's own.
  await expect(ask("user-profile:unlock", " ")).rejects.toThrow("请输入用户档案访问密码");
  await expect(ask("user-profile:unlock", "西瓜")).rejects.toThrow("PROFILE_ACCESS_DENIED");
  expect(await ask("user-profile:unlock", "芝麻")).toEqual({ userName: "小林" });
  expect(await ask("user-profile:get")).toEqual({ userName: "小林" });

  core.password = "开门";
  // Sends the remembered password, is denied and drops it. The same request then goes without one
  // and gets REQUIRED.
  await expect(ask("user-profile:get")).rejects.toThrow("PROFILE_ACCESS_DENIED");
  await expect(ask("user-profile:get")).rejects.toThrow("PROFILE_ACCESS_REQUIRED");
  await ask("user-profile:unlock", "开门");
  // The password was stored for generation 0, so nothing is found for generation 1, although the
  // Core would still accept it.
  core.generation = 1;
  await expect(ask("user-profile:get")).rejects.toThrow("PROFILE_ACCESS_REQUIRED");
});
