import type { UpdateStatus } from "@riziro/shared/messages";

export interface DialogState {
  isOpen: boolean;
  /** The version that it is about. */
  version?: string;
  /** The dialog opened by itself when this version was found. */
  foundVersion?: string;
  /** The person has closed it when this one was ready. */
  closedVersion?: string;
}

/** Once when a version has been found, and once more when it is ready. */
export function afterStatus(state: DialogState, status: UpdateStatus): DialogState {
  switch (status.status) {
    case "available":
    case "downloading": {
      const { version } = status;
      if (("manualUrl" in status && status.manualUrl !== undefined) || version === state.foundVersion) return state;
      return { isOpen: true, version, foundVersion: version };
    }
    case "downloaded":
    case "taken-back": {
      const { version } = status;
      if (state.isOpen || version === state.closedVersion) return state;
      return { ...state, isOpen: true, version };
    }
    case "error":
    case "disabled":
      return state;
    default:
      // The news of this dialog has been read in another window.
      return state.isOpen ? { ...state, isOpen: false } : state;
  }
}

export function afterClosing({ closedVersion, ...state }: DialogState, { status }: UpdateStatus): DialogState {
  const closed = status === "downloaded" || status === "taken-back" ? state.version : closedVersion;
  return { ...state, isOpen: false, ...(closed && { closedVersion: closed }) };
}
