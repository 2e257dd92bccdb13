/**
 * What a person writes to an agent that is at work waits for the end of its turn. The host keeps it. The page of the session
 * sends it then, and the host itself where no such page is open.
 */
export * from "./held-file";
export * from "./turn-ends";
export * from "./waiting-messages";
