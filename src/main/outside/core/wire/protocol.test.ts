/*
 * Compares the forms with what the protocol's operations take, so that a number too large is found
 * here and not by a Core. Forms that are no numbers are passed by.
 */
import { operationPlace } from "@riziro/shared/core";
import { messageCatalog, type ServedName } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { takenBy } from "../../../../../tools/core/wire";
import { wireForms } from ".";

test("what goes to a Core as a page asks it is an operation of the protocol, with no argument more", () => {
  // An operation that the protocol lacks counts as -1, so even a form of 0 is listed as strange.
  const strange = (Object.keys(wireForms) as ServedName[]).filter((name) => {
    const taken = wireForms[name];
    const { family, operation = name } = messageCatalog[name].core;
    return typeof taken === "number" && !(taken <= (takenBy(operationPlace(family), operation)?.length ?? -1));
  });
  expect(strange).toEqual([]);
});
