/*
 * Runs the loading of earlier messages on request and exposes its progress and last failure as
 * state. Refs guard what rendering would learn too late.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { failureText } from "../lib/failure-text";

interface EarlierMessages {
  isLoading: boolean;
  failure: string | null;
  load(): Promise<void>;
}

/** One load at a time; what comes after the view has gone changes nothing. */
export function useEarlierMessages(hasMore: boolean, onLoadMore: () => Promise<void>): EarlierMessages {
  const [state, setState] = useState<{ isLoading: boolean; failure: string | null }>({
    isLoading: false,
    failure: null,
  });
  // State changes show after the next render, so two calls in the same tick would both pass a
  // check of `isLoading`. The ref blocks the second at once.
  const isRunning = useRef(false);
  const isGone = useRef(false);
  useEffect(() => {
    isGone.current = false;
    return () => void (isGone.current = true);
  }, []);

  const load = useCallback(async () => {
    if (isRunning.current || !hasMore) return;
    isRunning.current = true;
    setState({ isLoading: true, failure: null });
    let failure: string | null = null;
    try {
      await onLoadMore();
    } catch (error) {
      failure = failureText(error, "历史消息加载失败");
      // The failure is shown and also rethrown, so callers of `load` have to handle the rejection.
      throw error;
    } finally {
      isRunning.current = false;
      if (!isGone.current) setState({ isLoading: false, failure });
    }
  }, [hasMore, onLoadMore]);
  return { ...state, load };
}
