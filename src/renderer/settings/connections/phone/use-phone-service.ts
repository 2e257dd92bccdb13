import type { RemoteServiceStatus } from "@riziro/shared/messages";
import { useAtom } from "jotai";
import { useCallback, useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { onOutdated } from "../../../lib/outdated-answers";
import { failureText } from "../../../lib/failure-text";
import { toast } from "../../../lib/toast";
import { phoneServiceAtom } from "../../../state/settings/phone";

interface ServiceAction {
  /** Begins the line in the log, and tells the controls which of them is at work. */
  name: "切换" | "保存端口" | "恢复默认端口" | "保存公网地址" | "清除公网地址";
  /** For a failure that has no words of its own. */
  failure: string;
  /** Stays on the panel until the next try. */
  inline: string;
  call(): Promise<RemoteServiceStatus>;
  done(after: RemoteServiceStatus, before: RemoteServiceStatus | null): void;
}

const POLL_MS = 3000;
/** Who has turned the service on sees that something is wrong after that time. */
const START_LIMIT_MS = 15_000;

/** The service as the host tells it. Its actions go one at a time, and after a failure the page shows what is true. */
export function usePhoneService() {
  const [service, setService] = useAtom(phoneServiceAtom);
  const [busy, setBusy] = useState<ServiceAction["name"] | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const [timedOut, setTimedOut] = useState(false);
  const isAtWork = useRef(false);

  const reload = useCallback(async () => {
    try {
      const read = await desktopAPI.getKelvoModeStatus();
      if (!isAtWork.current) setService(read);
    } catch (error) {
      console.error("[移动模式] 读取状态失败:", error);
    }
  }, [setService]);
  useEffect(() => {
    void reload();
    const timer = setInterval(() => void reload(), POLL_MS);
    const release = onOutdated([desktopAPI.getKelvoModeStatus], () => void reload());
    return () => {
      clearInterval(timer);
      release();
    };
  }, [reload]);

  const isStarting = service?.enabled === true && !service.running;
  useEffect(() => {
    if (!isStarting) return;
    const timer = setTimeout(() => setTimedOut(true), START_LIMIT_MS);
    return () => {
      clearTimeout(timer);
      setTimedOut(false);
    };
  }, [isStarting]);

  async function act({ name, failure, inline, call, done }: ServiceAction): Promise<void> {
    if (isAtWork.current) return;
    isAtWork.current = true;
    setBusy(name);
    setProblem(null);
    try {
      const after = await call();
      setService(after);
      done(after, service);
    } catch (error) {
      console.error(`[移动模式] ${name}失败:`, error);
      toast.error(failureText(error, failure));
      setProblem(inline);
    } finally {
      isAtWork.current = false;
      setBusy(null);
      void reload();
    }
  }
  return { service, busy, problem, timedOut, act: (action: ServiceAction) => void act(action) };
}

export type PhoneService = ReturnType<typeof usePhoneService>;
