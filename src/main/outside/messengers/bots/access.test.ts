/*
 * Runs personOf over bots with different fields set, to pin down which field goes first and that a
 * person outside the list yields undefined.
 */
import { expect, test } from "vitest";
import { personOf } from "./access";

/**
 * The later chat stands first, so early can only win by the sort on createdAt.
 */
const chats = [
  { userId: "late", createdAt: 2 },
  { userId: "early", createdAt: 1 },
];

test.each([
  ["who was let in first", { allowedUserIds: ["boss", "clerk"] }, "boss"],
  ["who has scanned the code", { ownerId: "boss", allowedUserIds: ["clerk", "boss"] }, "boss"],
  ["who had the first chat while nobody was listed", { allowedUserIds: [] }, "early"],
  ["who was chosen", { personId: "clerk", allowedUserIds: ["boss", "clerk"] }, "clerk"],
  ["nobody in the place of who was shut out", { personId: "boss", allowedUserIds: ["clerk"] }, undefined],
])("the computer is that of %s", (_, bot, person) => expect(personOf(bot, chats)).toBe(person));
