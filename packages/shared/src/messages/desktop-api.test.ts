/*
 * Checks how rows turn into the functions that pages call, by comparing types only. `expectTypeOf`
 * does nothing at run time, so a mismatch shows up when the types are checked and not when the
 * tests merely run.
 */
import { expectTypeOf, it } from "vitest";
import type { CoreResourceScope } from "../core-target";
import type { AppSettings } from "../settings";
import type {
  AgentPreviewApi,
  AnswerOf,
  ArgumentsOf,
  DesktopApi,
  BrowserGuestVisibility,
  SkinInstallResult,
  UserProfile,
  WindowNavigationRequest,
} from ".";

type Scope = CoreResourceScope | null | undefined;

it("types each kind of operation from its row", () => {
  expectTypeOf<DesktopApi["getSettings"]>().toEqualTypeOf<() => Promise<AppSettings>>();
  expectTypeOf<DesktopApi["getUserProfile"]>().toEqualTypeOf<() => Promise<UserProfile>>();
  // The row has two parameters and is scoped at 2, so the scope comes third, after the optional
  // `runId`.
  expectTypeOf<DesktopApi["stopGeneration"]>().parameters.toEqualTypeOf<
    [conversationId: string, runId?: string, expected?: Scope]
  >();
  expectTypeOf<DesktopApi["saveScratchPadSync"]>().toEqualTypeOf<(content: string, base?: string) => boolean>();
  expectTypeOf<DesktopApi["setBrowserGuestVisibility"]>().toEqualTypeOf<(pages: BrowserGuestVisibility[]) => void>();
  expectTypeOf<DesktopApi["onSystemThemeChanged"]>().toEqualTypeOf<
    (callback: (isDark: boolean) => void) => () => void
  >();
  // Unlike an ordinary push, a window request wants an answer, so its callback returns a boolean
  // or a promise of one.
  expectTypeOf<DesktopApi["onWindowSessionNavigation"]>().toEqualTypeOf<
    (callback: (request: WindowNavigationRequest) => boolean | Promise<boolean>) => () => void
  >();
});

it("takes an operation's own parameters where they are not the message's arguments", () => {
  expectTypeOf<DesktopApi["showDesktopNotification"]>().parameters.toEqualTypeOf<
    [title: string, body: string, sessionId?: string | undefined]
  >();
  // `sending` packs the three parameters into one notice, so the message's arguments differ from
  // the operation's.
  expectTypeOf<ArgumentsOf<"desktop-notification:show">>().toEqualTypeOf<
    [notice: { title: string; body: string; sessionId?: string | undefined }]
  >();
  expectTypeOf<DesktopApi["installSkinZip"]>().toEqualTypeOf<
    (path: string, replace?: boolean) => Promise<SkinInstallResult>
  >();
});

it("nests groups, and keeps the preview page's operations apart", () => {
  // The dotted name is split at its first dot, twice, until `toggle` is left.
  expectTypeOf<DesktopApi["composer"]["voice"]["toggle"]>().returns.resolves.toEqualTypeOf<void>();
  expectTypeOf<DesktopApi["globalSkill"]["read"]>().returns.resolves.toEqualTypeOf<AnswerOf<"global-skill:read">>();
  expectTypeOf<DesktopApi>().not.toHaveProperty("sendResult");
  expectTypeOf<keyof AgentPreviewApi>().toEqualTypeOf<
    "capture" | "notifyReady" | "onRender" | "sendError" | "sendResult"
  >();
});
