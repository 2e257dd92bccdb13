export type PiLibrary = typeof import("@earendil-works/pi-coding-agent");

export const loadLibrary = (_transport?: string): Promise<PiLibrary> => import("@earendil-works/pi-coding-agent");

export const loadCatalog = () => import("@earendil-works/pi-ai/providers/all");
export const loadModelRules = () => import("@earendil-works/pi-ai/models");
export const loadCredentialStores = () => import("@earendil-works/pi-ai");
