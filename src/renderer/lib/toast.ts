import type { ReactNode } from "react";
import { toast as notice, type ExternalToast } from "sonner";

/** Bad news may be long and is not expected: there is time to read it, and to choose its button. */
const BAD_NEWS_MS = 10_000;

/** Short notices over every screen; `ui/notice-stack.tsx` shows them. */
export const toast = {
  ...notice,
  error: (title: ReactNode, options?: ExternalToast) => notice.error(title, { duration: BAD_NEWS_MS, ...options }),
  warning: (title: ReactNode, options?: ExternalToast) => notice.warning(title, { duration: BAD_NEWS_MS, ...options }),
};
