/*
 * Checks that a picture's type is given only when its data reaches the end. One small picture for
 * each of four formats, and a second JPEG with an extra segment, run through the same test. Each
 * must be known when whole and when bytes follow its end, and give undefined when cut short.
 */
import { expect, test } from "vitest";
import { wholePictureTypeOf } from "./whole-picture";

const bytesOf = (base64: string) => Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
const jpeg = bytesOf(
  "/9j/4AAQSkZJRgABAQAAAQABAAD/2wBDAFA3PEY8MlBGQUZaVVBfeMiCeG5uePWvuZHI////////////////////////////////////////////////////2wBDAVVaWnhpeOuCguv/////////////////////////////////////////////////////////////////////////wAARCAAIAAgDASIAAhEBAxEB/8QAFQABAQAAAAAAAAAAAAAAAAAAAAP/xAAUEAEAAAAAAAAAAAAAAAAAAAAA/8QAFQEBAQAAAAAAAAAAAAAAAAAAAwT/xAAUEQEAAAAAAAAAAAAAAAAAAAAA/9oADAMBAAIRAxEAPwCQA1j/2Q==",
);
/** As a camera makes it: with a small picture in front, which has an end of its own. */
const photo = Uint8Array.from([...jpeg.subarray(0, 2), 0xff, 0xe1, 0, 6, 0xff, 0xd9, 0xff, 0xd9, ...jpeg.subarray(2)]);

test.each([
  [
    "image/png",
    bytesOf(
      "iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAMAAABFaP0WAAAABGdBTUEAALGPC/xhBQAAACBjSFJNAAB6JgAAgIQAAPoAAACA6AAAdTAAAOpgAAA6mAAAF3CculE8AAAAA1BMVEX/AAAZ4gk3AAAAB3RJTUUH6gwbFTIPXsGHoAAAAAtJREFUCNdjYAABAAAGAAFm9MlsAAAAJXRFWHRkYXRlOmNyZWF0ZQAyMDI2LTEyLTI3VDIxOjUwOjE1KzAwOjAwlUb3JAAAACV0RVh0ZGF0ZTptb2RpZnkAMjAyNi0xMi0yN1QyMTo1MDoxNSswMDowMOQbT5gAAAAASUVORK5CYII=",
    ),
  ],
  ["image/jpeg", jpeg],
  ["image/jpeg", photo],
  [
    "image/webp",
    bytesOf("UklGRjwAAABXRUJQVlA4IDAAAADQAQCdASoIAAgAAgA0JaACdLoB+AADsAD+8MQL/yC5YXXI1/8gP+QH/ID/+PIAAAA="),
  ],
  [
    "image/gif",
    bytesOf(
      "R0lGODlhCAAIAPAAAP8AAAAAACH5BAAAAAAAIf8LTkVUU0NBUEUyLjADAQAAACwAAAAACAAIAAACB4SPqcvtXQAAIfkEAAAAAAAsAAAAAAgACACAAAD/AAAAAgeEj6nL7V0AADs=",
    ),
  ],
])("%s is known to be whole, and to be cut off wherever that was", (type, bytes) => {
  // Two zero bytes behind the end change nothing: what counts is that the end is there, not that
  // it comes last.
  expect(wholePictureTypeOf(bytes)).toBe(type);
  expect(wholePictureTypeOf(Uint8Array.from([...bytes, 0, 0]))).toBe(type);
  // A PNG ends with a checksum that readers do without.
  const last = bytes.length - (type === "image/png" ? 8 : 1);
  // Starts at 0, so empty input and a cut inside the leading signature must also give undefined
  // instead of throwing.
  for (let length = 0; length < last; length++) {
    // The length stands on both sides only so that a failure shows which cut was taken for a whole
    // picture.
    expect([length, wholePictureTypeOf(bytes.subarray(0, length))]).toEqual([length, undefined]);
  }
});
