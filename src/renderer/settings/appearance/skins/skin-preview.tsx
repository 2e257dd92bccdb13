import type { SkinInfo } from "@riziro/shared/messages";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";

/** A picture of the skin, as far as it brought one. Each skin needs a thumbnail of its own, by its key. */
export function SkinPreviewThumbnail({ skin }: { skin: SkinInfo }) {
  const [address, setAddress] = useState<string | null>(null);
  useEffect(() => {
    let isHere = true;
    desktopAPI.getSkinPreview(skin.id).then(
      (found) => isHere && setAddress(found),
      () => {}, // The plain surface stays.
    );
    return () => {
      isHere = false;
    };
    // An installation in the skin's place makes a new record of it.
  }, [skin]);

  return (
    <span className="block h-20 w-full overflow-hidden border-b border-border bg-muted">
      {address && (
        <img
          src={address}
          alt=""
          draggable={false}
          onError={() => setAddress(null)}
          className="size-full object-cover"
          style={{ scale: skin.previewScale ?? 1, objectPosition: skin.previewPosition }}
        />
      )}
    </span>
  );
}
