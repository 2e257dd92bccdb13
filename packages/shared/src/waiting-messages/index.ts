/** What a person writes to an agent that is at work waits for the end of its turn. The host keeps it, and sends it then. */
export * from "./held-file";
export * from "./waiting-messages";
