/*
 * Chooses between two cards for the profile: one that asks for the password, and one that sets,
 * replaces or removes it. The locked atom decides first; otherwise the access state, fetched when
 * the Core is ready, must say that a password is supported. UnlockCard runs the unlock atom and
 * leaves it to the locked atom to swap the cards. GuardCard reads the access state again after a
 * change and hands it up, so that both share one copy.
 */
import type { ProfileAccessState } from "@riziro/shared/messages";
import { useAtomValue, useSetAtom } from "jotai";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { useAction } from "../../lib/use-action";
import { coreTargetStateAtom } from "../../state";
import { isCoreReady } from "../../state/core-target/core-rules";
import { isProfileLockedAtom, unlockUserProfileAtom } from "../../state/user-profile";
import { Button } from "../../ui/button";
import { SecretInput } from "../../ui/secret-input";
import { ProfileCard } from "./profile-card";

/** For a profile that a Core keeps: its owner guards it, and other devices unlock it. */
export function CoreProfileAccess() {
  const core = useAtomValue(coreTargetStateAtom);
  const isLocked = useAtomValue(isProfileLockedAtom);
  const [access, setAccess] = useState<ProfileAccessState | null>(null);
  const { generation } = core;
  const isReady = isCoreReady(core);
  // Asks again when readiness or the generation changes, as the earlier answer may belong to
  // another connection.
  useEffect(() => {
    let isCurrent = true;
    // Drops an answer that arrives after the cleanup, so that a slow old request can't overwrite a
    // newer one.
    const take = (state: ProfileAccessState | null) => void (isCurrent && setAccess(state));
    // A failed request counts as null, which shows no card instead of an error.
    if (isReady) desktopAPI.getProfileAccessState().then(take, () => take(null));
    else take(null);
    return () => {
      isCurrent = false;
    };
  }, [isReady, generation]);

  if (isLocked) return <UnlockCard />;
  return access?.supported ? <GuardCard access={access} onChanged={setAccess} /> : null;
}

function UnlockCard() {
  const unlock = useSetAtom(unlockUserProfileAtom);
  const [password, setPassword] = useState("");
  const [error, setError] = useState<string>();
  const unlocking = useAction("档案没有解锁", async () => {
    try {
      await unlock(password);
    } catch (failure) {
      // The failure is caught here so that it appears at the field. A leading code is cut off:
      // "PROFILE_ACCESS_X: wrong" becomes "wrong", and other messages stay whole.
      setError(failureText(failure).replace(/^PROFILE_ACCESS_\w+: /, ""));
    }
  });
  return (
    <ProfileCard title="档案已锁定" description="这台 Core 的所有者为用户档案设置了访问密码。">
      <form
        className="px-5 pb-4"
        onSubmit={(event) => {
          event.preventDefault();
          unlocking.run();
        }}
      >
        <SecretInput
          label="访问密码"
          value={password}
          onChange={setPassword}
          error={error}
          beside={
            <Button type="submit" isBusy={unlocking.isBusy} disabled={!password.trim()}>
              解锁
            </Button>
          }
        />
      </form>
    </ProfileCard>
  );
}

interface GuardCardProps {
  access: ProfileAccessState;
  onChanged(access: ProfileAccessState): void;
}

function GuardCard({ access, onChanged }: GuardCardProps) {
  const [password, setPassword] = useState("");
  // A string sets or replaces the password; null removes it.
  const saving = useAction("访问密码没有保存", async (next: string | null) => {
    await desktopAPI.setProfileAccessPassword(next);
    // Reached only after the password was accepted, so a failed attempt keeps what was typed.
    setPassword("");
    onChanged(await desktopAPI.getProfileAccessState());
  });
  return (
    <ProfileCard
      title="档案访问密码"
      description={
        access.configured ? "其他设备需要密码才能读取这台 Core 上的档案。" : "其他设备现在不能读取这份档案。"
      }
      action={
        access.configured && (
          <Button isBusy={saving.isBusy} onClick={() => saving.run(null)}>
            移除密码
          </Button>
        )
      }
    >
      <form
        className="px-5 pb-4"
        onSubmit={(event) => {
          event.preventDefault();
          saving.run(password);
        }}
      >
        <SecretInput
          label={access.configured ? "新密码" : "密码"}
          value={password}
          onChange={setPassword}
          beside={
            <Button type="submit" isBusy={saving.isBusy} disabled={!password.trim()}>
              {access.configured ? "更换" : "设置"}
            </Button>
          }
        />
      </form>
    </ProfileCard>
  );
}
