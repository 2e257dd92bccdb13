/*
 * Sends a one-time code to an address, checks what was typed and hands the proven pair of token
 * and code to the parent. The parent owns the verified result; the last sending, the typed code
 * and the countdown live here. Sending must come before verifying, because the check needs the
 * token that the sending returned.
 */
import { useEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { TextField } from "../../ui/text-field";

/** Proves that the address is the person's own. */
export interface VerifiedCode {
  otpToken: string;
  emailOtp: string;
}

interface EmailCodeProps {
  email: string;
  verified: VerifiedCode | null;
  onVerified(code: VerifiedCode | null): void;
}

const USUAL_WAIT_SECONDS = 60;

/** Sends a code to the address and checks what the person has found there. */
export function EmailCode({ email, verified, onVerified }: EmailCodeProps) {
  const [sent, setSent] = useState<{ email: string; otpToken: string } | null>(null);
  const [code, setCode] = useState("");
  // The countdown remembers its address. With 40 seconds left for one address, typing another
  // gives 0 and frees the button at once; going back to the first shows what remains.
  const [wait, setWait] = useState({ email, seconds: 0 });
  // Whoever has mistyped the address sends the next code to another one.
  const seconds = wait.email === email ? wait.seconds : 0;

  useEffect(() => {
    // Each tick stores a new object, which runs the effect again for the next second until 0 ends
    // the chain.
    if (wait.seconds <= 0) return;
    const timer = setTimeout(() => setWait({ ...wait, seconds: wait.seconds - 1 }), 1000);
    return () => clearTimeout(timer);
  }, [wait]);

  const send = useAction("验证码发送失败", async () => {
    if (!email) return void toast.error("请先输入邮箱");
    const { success, otpToken, resendAfterSec, error } = await desktopAPI.auth.sendRegistrationOtp(email);
    if (!success || !otpToken) {
      // A refused sending can still name a wait, so the countdown starts although no new token is
      // kept.
      if (resendAfterSec) setWait({ email, seconds: resendAfterSec });
      return void toast.error(error ?? "验证码发送失败");
    }
    setSent({ email, otpToken });
    // A code typed earlier, and any proof made with it, belong to the previous token.
    setCode("");
    onVerified(null);
    // Only a missing value means 60 seconds; a 0 from the service allows sending again
    // immediately.
    setWait({ email, seconds: resendAfterSec ?? USUAL_WAIT_SECONDS });
    toast.success("验证码已发送，请检查邮箱");
  });
  const verify = useAction("验证码校验失败", async () => {
    if (!sent) return;
    // Trimmed once, so the parent receives exactly the code that was checked.
    const emailOtp = code.trim();
    const { success, error } = await desktopAPI.auth.verifyRegistrationOtp(sent.email, sent.otpToken, emailOtp);
    if (success) onVerified({ otpToken: sent.otpToken, emailOtp });
    else toast.error(error ?? "验证码校验失败");
  });

  return (
    <div className="flex items-end gap-2">
      <TextField
        label="邮箱验证码"
        inputMode="numeric"
        autoComplete="one-time-code"
        value={code}
        onChange={(typed) => {
          setCode(typed);
          // Any edit withdraws the proof, as the field no longer has to match what was verified.
          onVerified(null);
        }}
        trailing={verified && <Badge tone="success">已验证</Badge>}
      />
      {sent?.email === email && code.trim() && !verified && (
        <Button isBusy={verify.isBusy} onClick={verify.run}>
          验证
        </Button>
      )}
      <Button disabled={seconds > 0} isBusy={send.isBusy} onClick={send.run}>
        {seconds > 0 ? `${seconds} 秒后重发` : "发送验证码"}
      </Button>
    </div>
  );
}
