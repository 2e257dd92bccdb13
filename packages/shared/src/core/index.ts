export * from "./address";
export * from "./discovery";
export * from "./families";
export * from "./invitation";
export * from "./protocol";
export * from "./profile-password";
