import { request } from "./row";
import type {
  PairingAuditEntry,
  PhoneWork,
  PublicEndpoint,
  RemoteBinding,
  RemoteServiceStatus,
  TunnelAction,
  TunnelAnswers,
} from "./types/phone";

/** How the person lets their phone reach this desktop. */
export const phoneMessages = {
  "settings:get-kelvo-mode-status": request<[], RemoteServiceStatus>().as("getKelvoModeStatus"),
  "settings:set-kelvo-mode-enabled": request<[enabled: boolean], RemoteServiceStatus>()
    .as("setKelvoModeEnabled")
    .changing("settings:get-kelvo-mode-status"),
  "settings:set-kelvo-mode-port": request<[port: number], RemoteServiceStatus>()
    .as("setKelvoModePort")
    .changing("settings:get-kelvo-mode-status"),
  "settings:set-kelvo-public-endpoint": request<[input: PublicEndpoint | null], RemoteServiceStatus>()
    .as("setKelvoPublicEndpoint")
    .changing("settings:get-kelvo-mode-status"),
  "settings:get-apk-qr": request<[], { url: string; dataUrl: string; fileName: string }>().as("getRiziroApkQr"),

  "remote:pairing-qr": request<[], { dataUrl: string; expiresAt: number }>().as("getRemotePairingQr"),
  "remote:pairing-audit": request<[], PairingAuditEntry[]>().as("getRemotePairingAudit"),
  "remote:bindings": request<[], RemoteBinding[]>().as("getRemoteBindings"),
  /** What a phone has set going, and still runs. */
  "remote:started-work": request<[id: string], PhoneWork[]>().as("getPhoneWork"),
  "remote:revoke": request<[id: string, stopsWork?: boolean]>()
    .as("revokeRemoteBinding")
    .changing("remote:bindings", "settings:get-kelvo-mode-status"),
  "remote:frp": request<[action: TunnelAction, input?: unknown], TunnelAnswers[TunnelAction]>().as("remoteFrp"),
};
