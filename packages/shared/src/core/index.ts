export * from "./address";
export * from "./connection-keys";
export * from "./discovery";
export * from "./families";
export * from "./frame-limits";
export * from "./invitation";
export * from "./protocol";
export * from "./profile-password";
