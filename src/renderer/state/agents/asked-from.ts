import { elsewhere, notePlace, type NotedPlace } from "../../lib/hands";

const places = new Map<string, NotedPlace>();

/** Somebody tells an agent something at this moment, or answers it. */
export const noteAsking = (sessionId: string): void => void places.set(sessionId, notePlace());

/** Where they were then. What the agent shows them is for whoever still waits there for it. */
export const askedFrom = (sessionId: string): NotedPlace => places.get(sessionId) ?? elsewhere;
