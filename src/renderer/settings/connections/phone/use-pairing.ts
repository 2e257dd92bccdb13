/*
 * Fetches a pairing code and the list of paired phones when the component mounts, then reads the
 * list again every five seconds and whenever `onOutdated` fires. Drawing a code and revoking a
 * phone share the `isAtWork` ref as a lock, which the background reads respect but do not take.
 * Answers are compared with the `generation` counter before they reach state; revoking and
 * unmounting raise that counter, so answers to requests begun earlier are dropped.
 */
import type { RemoteBinding } from "@riziro/shared/messages";
import { useAtom } from "jotai";
import { useCallback, useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { onOutdated } from "../../../lib/outdated-answers";
import { pairedPhonesAtom } from "../../../state/settings/phone";

const POLL_MS = 5000;
/**
 * Rounds up, so 4200 ms left shows as 5, and a moment already past gives 0 rather than a negative
 * number.
 */
const secondsUntil = (at: number) => Math.max(0, Math.ceil((at - Date.now()) / 1000));

/** The code on show, and the phones that are known. One request at a time; a newer one makes older answers void. */
export function usePairing() {
  const [phones, setPhones] = useAtom(pairedPhonesAtom);
  const [code, setCode] = useState<{ dataUrl: string; expiresAt: number } | null>(null);
  const [secondsLeft, setSecondsLeft] = useState(0);
  const [isBusy, setIsBusy] = useState(true);
  const [isGenerating, setIsGenerating] = useState(true);
  const [error, setError] = useState<string | null>(null);
  const [phonesError, setPhonesError] = useState<string | null>(null);
  // A ref rather than state, because a second call before the next render must already see the
  // lock.
  const isAtWork = useRef(false);
  const generation = useRef(0);

  const readPhones = useCallback(() => {
    const current = generation.current;
    const settle = (take: () => void) => current === generation.current && take();
    desktopAPI.getRemoteBindings().then(
      (read) =>
        settle(() => {
          setPhones(read);
          setPhonesError(null);
        }),
      () => settle(() => setPhonesError("读取设备失败，已保留上次结果。")),
    );
  }, [setPhones]);

  const requestCode = useCallback(() => {
    const current = generation.current;
    isAtWork.current = true;
    const settle = (take: () => void) => {
      // A stale answer must also leave the lock alone, since that may by then belong to a later
      // request.
      if (current !== generation.current) return;
      take();
      isAtWork.current = false;
      setIsBusy(false);
      setIsGenerating(false);
    };
    desktopAPI.getRemotePairingQr().then(
      (made) =>
        settle(() => {
          setCode(made);
          setSecondsLeft(secondsUntil(made.expiresAt));
        }),
      (cause: unknown) => settle(() => setError(failureText(cause, "生成配对码失败，请重试。"))),
    );
  }, []);

  useEffect(() => {
    requestCode();
    readPhones();
    const readUnlessBusy = () => void (isAtWork.current || readPhones());
    const timer = setInterval(readUnlessBusy, POLL_MS);
    const release = onOutdated([desktopAPI.getRemoteBindings], readUnlessBusy);
    return () => {
      clearInterval(timer);
      release();
      // Without this an answer arriving after unmount would still set state. It also keeps
      // `settle` from freeing the lock, so the next line does that.
      generation.current += 1;
      isAtWork.current = false;
    };
  }, [requestCode, readPhones]);

  useEffect(() => {
    if (!code) return;
    // Computed from the expiry each second instead of subtracting one, so a late tick corrects
    // itself.
    const timer = setInterval(() => setSecondsLeft(secondsUntil(code.expiresAt)), 1000);
    return () => clearInterval(timer);
  }, [code]);

  function refresh(): void {
    if (isAtWork.current) return;
    setIsBusy(true);
    setIsGenerating(true);
    setError(null);
    setCode(null);
    requestCode();
  }

  /** Gives what went wrong. */
  async function revoke({ id }: RemoteBinding, stopsWork: boolean): Promise<string | null> {
    if (isAtWork.current) return null;
    isAtWork.current = true;
    setIsBusy(true);
    // Raised before the call, so a poll that began earlier cannot put the revoked phone back on
    // the list.
    const current = ++generation.current;
    try {
      await desktopAPI.revokeRemoteBinding(id, stopsWork);
      const left = await desktopAPI.getRemoteBindings();
      if (current === generation.current) {
        setPhones(left);
        setPhonesError(null);
      }
      return null;
    } catch (cause) {
      return failureText(cause, "撤销失败，请重试。");
    } finally {
      if (current === generation.current) {
        isAtWork.current = false;
        setIsBusy(false);
      }
    }
  }

  return {
    phones,
    code,
    secondsLeft,
    isBusy,
    isGenerating,
    error,
    phonesError,
    revoke,
    refresh,
    readPhones,
  };
}
