/*
 * Lets somebody sign in to a team account or out of it, and change the avatar and name shown
 * beside their messages. The account part works on the shared accountAtom, so what it writes there
 * reaches other readers of the atom. Its actions block each other through one busy state. The
 * profile part reads and writes through the profile atoms and keeps just the unsaved name to
 * itself.
 */
import type { AccountStatus } from "@riziro/shared/messages";
import { useAtom, useAtomValue, useSetAtom, useStore } from "jotai";
import { useState } from "react";
import { AvatarPicker } from "../../controls/profile/avatar-picker";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { isOnRemoteCoreAtom } from "../../state";
import { accountAtom, readAccount } from "../../state/account/account";
import { refreshAccountRights } from "../../state/account/credits";
import { updateUserProfileAtom, userAvatarAtom, userProfileAtom } from "../../state/user-profile";
import { Button } from "../../ui/button";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { TextField } from "../../ui/text-field";
import { SignInDialog } from "./sign-in-dialog";

export function AccountTab() {
  return (
    <div className="flex flex-col gap-6">
      <TeamAccount />
      <OwnProfile />
    </div>
  );
}

/**
 * The first match wins. An email without a login means that the account is still known but not
 * connected, so it must be tested before wasRefused, which asks for a new sign-in.
 */
function describe({ isLoggedIn, teamEmail, wasRefused }: AccountStatus): string {
  if (isLoggedIn) return "已登录到团队账号";
  if (teamEmail) return "暂时无法连接团队服务器，恢复连接后会自动登录";
  if (wasRefused) return "上次的登录已失效，可能是在另一台设备上被登出了。请重新登录";
  return "用团队的邮箱登录，或用邀请码注册";
}

function TeamAccount() {
  const store = useStore();
  const [account, setAccount] = useAtom(accountAtom);
  const [isSigningIn, setIsSigningIn] = useState(false);
  /** One of these actions at a time. */
  const [busy, setBusy] = useState<"refresh" | "sign-out" | null>(null);
  // The email, not isLoggedIn, decides which buttons are offered: whoever is merely cut off from
  // the service can still refresh or sign out.
  const { teamEmail } = account;

  async function refresh(): Promise<void> {
    setBusy("refresh");
    try {
      // Only the service knows whether it still takes the sign-in.
      await desktopAPI.auth.request({ method: "GET", path: "/v1/account/credits" });
      // Comes after the request above, so that the rights are read once the service has answered
      // about the sign-in.
      await refreshAccountRights(store);
      // Read from the store because account still holds the value of the render in which the click
      // happened.
      const now = store.get(accountAtom);
      if (now.isLoggedIn) toast.success("登录状态已刷新");
      else toast.error("未检测到有效登录会话");
    } catch {
      toast.error("刷新失败，请检查网络");
    }
    setBusy(null);
  }

  async function signOut(): Promise<void> {
    setBusy("sign-out");
    try {
      const { warning } = await desktopAPI.auth.logout();
      // Written here instead of being read again. The new value has no teamEmail, and that is what
      // brings back the sign-in button.
      setAccount({ isAvailable: true, isLoggedIn: false, hasCredits: false });
      // A warning still means signed out; it only replaces the message of success.
      if (warning) toast.warning(warning);
      else toast.success("已退出登录，自配模型渠道已保留");
    } catch {
      toast.error("退出登录未能完成，正在重新读取登录状态");
      // After a failure it is unknown whether the sign-in still holds, so it is read afresh. The
      // second argument takes a failed reading, which keeps this await from throwing and lets busy
      // be cleared below.
      await readAccount().then(setAccount, () => toast.error("无法确认登录状态，请刷新后重试"));
    }
    setBusy(null);
  }

  return (
    <SettingGroup title="团队账号" description="登录一次，就能使用团队提供的模型、额度和设备。你自己的渠道不受影响。">
      <SettingRow label={teamEmail ?? "未登录"} description={describe(account)}>
        {teamEmail ? (
          <>
            <Button disabled={busy === "sign-out"} isBusy={busy === "refresh"} onClick={() => void refresh()}>
              刷新登录状态
            </Button>
            <Button disabled={busy === "refresh"} isBusy={busy === "sign-out"} onClick={() => void signOut()}>
              退出登录
            </Button>
          </>
        ) : (
          <Button kind="primary" onClick={() => setIsSigningIn(true)}>
            登录或注册
          </Button>
        )}
      </SettingRow>
      {isSigningIn && <SignInDialog onClose={() => setIsSigningIn(false)} />}
    </SettingGroup>
  );
}

function OwnProfile() {
  const avatar = useAtomValue(userAvatarAtom);
  const isOnCore = useAtomValue(isOnRemoteCoreAtom);
  const update = useSetAtom(updateUserProfileAtom);
  // The wrapper drops whatever update resolves to, so the action itself yields nothing.
  const saveAvatar = useAction("头像保存失败", async (picture: string) => void (await update({ avatar: picture })));
  return (
    <SettingGroup title="个人资料" description={`${isOnCore ? "保存在 Core" : "只在这台电脑上"}，显示在你的消息旁边。`}>
      <div className="flex items-center gap-4 p-4">
        <AvatarPicker avatar={avatar} isSaving={saveAvatar.isBusy} onSave={saveAvatar.run} />
        <UserName />
      </div>
    </SettingGroup>
  );
}

function UserName() {
  const { userName } = useAtomValue(userProfileAtom);
  const update = useSetAtom(updateUserProfileAtom);
  /** Null unless it differs from what is saved. */
  const [typed, setTyped] = useState<string | null>(null);
  const [isSaving, setIsSaving] = useState(false);

  async function save(): Promise<void> {
    // Enter can be pressed again while a save is running, and without a change there is nothing to
    // save.
    if (isSaving || typed === null) return;
    const next = typed.trim();
    if (!next) return void toast.error("用户名不能为空，请填写后重试");
    setIsSaving(true);
    try {
      // A name that differs only by outer spaces needs no request: with "Mia" saved, "Mia " is
      // trimmed to the same text and the field merely returns to the saved value.
      if (next !== userName) await update({ userName: next });
      // Reached only when the save went through. After a failure typed keeps its text, so the same
      // Enter can try once more.
      setTyped(null);
    } catch (error) {
      console.error("[账户设置] 更新用户名失败:", error);
      toast.error("用户名保存失败，输入已保留，请按 Enter 重试");
    }
    setIsSaving(false);
  }
  return (
    <div className="w-full max-w-80">
      <TextField
        label="用户名"
        description="按 Enter 保存"
        maxLength={40}
        readOnly={isSaving}
        value={typed ?? userName}
        onChange={setTyped}
        onKeyDown={(event) => {
          // While an input method is composing, Enter picks a candidate, as when typing Chinese,
          // and must not save a half-written name.
          if (event.key === "Enter" && !event.nativeEvent.isComposing) void save();
        }}
      />
    </div>
  );
}
