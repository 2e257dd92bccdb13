import type { UpdateStatus } from "@riziro/shared/messages";

/** What is said of a version. */
export type UpdateNews = UpdateStatus & { version: string };

export interface DialogState {
  isOpen: boolean;
  /** It stays to be read while the host goes on to what is no news. */
  news?: UpdateNews;
  /** The dialog opened by itself when this version was found. */
  foundVersion?: string;
  /** The person has closed it when this one was ready. */
  closedVersion?: string;
}

/** Once when a version has been found, or could not be fetched, and once more when it is ready. */
export function afterStatus(state: DialogState, status: UpdateStatus): DialogState {
  const { isOpen, news, foundVersion, closedVersion } = state;
  if (!isNews(status)) {
    // The host goes on from what was taken back only when that has been read, here or in another window.
    return isOpen && news?.status === "taken-back" ? { ...state, isOpen: false } : state;
  }
  const { version } = status;
  const isOutcome = status.status === "downloaded" || status.status === "taken-back";
  if (!isOutcome && version !== foundVersion) return { isOpen: true, news: status, foundVersion: version };
  const isToOpen = isOutcome && version !== closedVersion;
  return (isOpen || isToOpen) && news !== status ? { ...state, isOpen: true, news: status } : state;
}

export function afterClosing({ closedVersion, ...state }: DialogState): DialogState {
  const { news } = state;
  const closed = news?.status === "downloaded" || news?.status === "taken-back" ? news.version : closedVersion;
  return { ...state, isOpen: false, ...(closed && { closedVersion: closed }) };
}

/** What has to be fetched by hand is told in the settings. */
const isNews = (status: UpdateStatus): status is UpdateNews =>
  "version" in status && status.version !== undefined && !("manualUrl" in status && status.manualUrl !== undefined);
