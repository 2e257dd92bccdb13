/*
 * Signs a person in or registers them, in one dialog with two modes. Both ways end in the same
 * step, which reads the account into the shared atom, reports the result and closes. When a login
 * is refused because too many devices are signed in, the form gives way to a list of them, and
 * choosing one repeats the login with that device to be given up. One busy value covers login,
 * registration and the choice of a device.
 */
import type { LoginResult, RegistrationResult } from "@riziro/shared/messages";
import { useAtom } from "jotai";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { accountAtom, readAccount } from "../../state/account/account";
import { Button } from "../../ui/button";
import { Dialog } from "../../ui/dialog";
import { FormDialog } from "../../ui/form-dialog";
import { SecretInput } from "../../ui/secret-input";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { TextField } from "../../ui/text-field";
import { DeviceRow } from "./device-row";
import { EmailCode, type VerifiedCode } from "./email-code";

/**
 * Taken from the refusal branch of the login result, so it follows the shared message type.
 */
type DeviceLimit = NonNullable<Extract<LoginResult, { success: false }>["deviceLimit"]>;
type SignedIn = Extract<LoginResult | RegistrationResult, { success: true }>;

const MODES: readonly { value: "login" | "register"; label: string }[] = [
  { value: "login", label: "登录" },
  { value: "register", label: "注册" },
];

export function SignInDialog({ onClose }: { onClose(): void }) {
  const [{ isLoggedIn }, setAccount] = useAtom(accountAtom);
  const [mode, setMode] = useState<"login" | "register">("login");
  const [email, setEmail] = useState("");
  const [password, setPassword] = useState("");
  const [displayName, setDisplayName] = useState("");
  const [inviteCode, setInviteCode] = useState("");
  const [verified, setVerified] = useState<VerifiedCode | null>(null);
  // Stays false until the service says otherwise; if that question fails, registering needs an
  // invitation code.
  const [hasEmailCode, setHasEmailCode] = useState(false);
  // Once set, it is replaced by newer lists but not cleared, so the way out of the device list is
  // a successful login or closing the dialog.
  const [limit, setLimit] = useState<DeviceLimit | null>(null);
  /** The place that is being given up, or "" while the form itself is sent. */
  const [busy, setBusy] = useState<string | null>(null);
  const isRegistering = mode === "register";
  const address = email.trim();
  // An invitation or verified address is not demanded here; register tells the person which one is
  // needed. The password is compared and sent untrimmed, since spaces may belong to it.
  const isComplete = address !== "" && password !== "" && (!isRegistering || displayName.trim() !== "");

  useEffect(() => {
    if (!isRegistering) return;
    let isGone = false;
    desktopAPI.auth.getRegistrationOptions().then(
      ({ emailOtp }) => !isGone && setHasEmailCode(emailOtp),
      () => {},
    );
    return () => void (isGone = true);
  }, [isRegistering]);

  async function enter(result: SignedIn): Promise<void> {
    const { teamEmail } = result;
    // The account is read before the dialog closes. A failed read is swallowed, because the login
    // itself has succeeded and should still be reported.
    await readAccount().then(setAccount, () => {});
    // This field tells a login answer from a registration answer.
    if ("channelRestore" in result) {
      toast.success(`已登录: ${teamEmail}`);
      if (result.channelRestore.warning) toast.warning(`渠道恢复提示: ${result.channelRestore.warning}`);
    } else if (typeof result.joinedWorkspace === "string") {
      toast.success(`注册成功，已加入「${result.joinedWorkspace}」`);
    } else {
      toast.success(`注册成功：${teamEmail}，可前往「立即订阅」兑换套餐码`);
    }
    onClose();
  }

  /** Who turns away is not signed in by an answer that comes later. */
  function cancel(): void {
    // With nothing under way there is nothing to call off. An account that is already signed in is
    // spared the logout.
    if (busy !== null && !isLoggedIn) void desktopAPI.auth.logout().catch(() => {});
    onClose();
  }

  // Without an argument this is the plain login from the form; with one it is the retry from the
  // device list.
  async function signIn(revokeSlotId?: string): Promise<void> {
    // The comparison must be with null: "" also means busy but is falsy.
    if (busy !== null) return;
    setBusy(revokeSlotId ?? "");
    try {
      const result = await desktopAPI.auth.login({ email: address, password, ...(revokeSlotId && { revokeSlotId }) });
      // Awaited inside the try, so busy lasts until the account has been read and the dialog
      // closed.
      if (result.success) return await enter(result);
      // An empty device list offers nothing to choose, so that refusal is reported as an error
      // instead.
      const canMakeRoom = result.deviceLimit !== undefined && result.deviceLimit.devices.length > 0;
      if (canMakeRoom) setLimit(result.deviceLimit!);
      // The first refusal for too many devices opens the list without a toast, as the list
      // explains itself. If the list was already open, a device was chosen and the login still
      // failed, which has to be said.
      if (!canMakeRoom || limit) {
        toast.error(result.error || (result.deviceLimit ? "仍超出设备上限" : "登录失败"));
      }
    } catch {
      toast.error("登录请求失败");
    } finally {
      setBusy(null);
    }
  }

  async function register(): Promise<void> {
    const invitation = inviteCode.trim();
    // Either proof is enough. If both are there, both are sent; a null verified spreads to
    // nothing.
    if (!invitation && !verified) {
      toast.error(hasEmailCode ? "请填写邀请码或完成邮箱验证" : "请输入邀请码");
      return;
    }
    setBusy("");
    try {
      const result = await desktopAPI.auth.register({
        email: address,
        password,
        displayName: displayName.trim(),
        ...(invitation && { inviteCode: invitation }),
        ...verified,
      });
      if (result.success) await enter(result);
      else toast.error(result.error || "注册失败");
    } catch {
      toast.error("注册请求失败");
    } finally {
      setBusy(null);
    }
  }

  // Comes after all hooks, which must run on each render. The address and password are held in
  // this component and not in the form, so the retry can still send them once the form is gone.
  if (limit) {
    return (
      <Dialog
        isOpen
        title="登录的设备已满"
        description={`${limit.maxDevices > 0 ? `这个账号最多登录 ${limit.maxDevices} 台设备。` : ""}登出一台不再使用的设备，就能在这里登录。`}
        onClose={cancel}
        // Whoever presses Enter twice has chosen none of them.
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          (event.target as HTMLElement).focus();
        }}
      >
        <div className="divide-y divide-border rounded-lg border border-border">
          {limit.devices.map((device) => (
            <DeviceRow key={device.id} device={device} isThisOne={false}>
              <Button disabled={busy !== null} isBusy={busy === device.id} onClick={() => void signIn(device.id)}>
                登出并在此登录
              </Button>
            </DeviceRow>
          ))}
        </div>
      </Dialog>
    );
  }
  return (
    <FormDialog
      isOpen
      title="团队账号"
      onClose={cancel}
      submitLabel={isRegistering ? "注册" : "登录"}
      canSubmit={isComplete}
      isBusy={busy === ""}
      onSubmit={() => void (isRegistering ? register() : signIn())}
    >
      <div className="flex flex-col gap-4">
        <SegmentedChoice aria-label="登录或注册" options={MODES} value={mode} onChange={(next) => setMode(next)} />
        <TextField
          label="邮箱"
          type="email"
          autoFocus
          value={email}
          onChange={(typed) => {
            setEmail(typed);
            // The code was sent to another address.
            setVerified(null);
          }}
        />
        <SecretInput label="密码" value={password} onChange={setPassword} />
        {isRegistering && (
          <>
            <TextField label="显示名称" value={displayName} onChange={setDisplayName} />
            <TextField
              label="邀请码"
              description={hasEmailCode ? "没有邀请码时，请验证邮箱" : undefined}
              value={inviteCode}
              onChange={setInviteCode}
            />
            {hasEmailCode && <EmailCode email={address} verified={verified} onVerified={setVerified} />}
          </>
        )}
      </div>
    </FormDialog>
  );
}
