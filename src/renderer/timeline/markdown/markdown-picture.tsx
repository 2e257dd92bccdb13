/*
 * Draws the pictures of a reply and keeps long data addresses away from the Markdown parser.
 * holdPictures swaps those for short keys before parsing, and MarkdownPicture looks them up again
 * through HeldPicturesContext. It then chooses between a remote picture that is loaded on a click,
 * a local file of the session and an inline picture; any other address becomes a link. Fetched
 * pictures are shared by all replies through one small map.
 */
import { getPreviewCapability } from "@riziro/shared/preview";
import { ImageDown } from "lucide-react";
import { createContext, use, useState, type MouseEvent } from "react";
import { InlinePicture, LocalPicture, PictureSessionContext } from "../../attachments";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { Spinner } from "../../ui/spinner";
import { fileAtAddress } from "../files/file-names";
import { MarkdownLink } from "./markdown-link";

export const isInlinePicture = (address: string) => /^data:image\/(?:png|jpeg|gif|webp|svg\+xml)[;,]/i.test(address);

/** By the short addresses that stand in for them in the text. */
export const HeldPicturesContext = createContext<ReadonlyMap<string, string>>(new Map());

/** A picture's bytes are far more than the parser is let to read, so they are kept from it. */
export function holdPictures(written: string, isGrowing: boolean) {
  const pictures = new Map<string, string>();
  const source = written.replace(
    /(!\[[^\]\n]{0,500}\]\()(data:image\/[^\s)]{1000}[^\s)]*)/g,
    (whole, start: string, address: string, at: number) => {
      // The pattern stops before the closing bracket, so a match that reaches the end of a growing
      // text is an address still being written. The whole picture is left out until more has come.
      if (isGrowing && at + whole.length === written.length) return "";
      if (!isInlinePicture(address)) return whole;
      // The key must itself pass isInlinePicture, or allowedAddress in the renderer would not let
      // it through as a picture's source. The first one is "data:image/png;held,0".
      const short = `data:image/png;held,${pictures.size}`;
      pictures.set(short, address);
      return start + short;
    },
  );
  return { source, pictures };
}

/** Pictures that have been fetched stay while their reply is drawn anew. */
const fetched = new Map<string, string>();
const mostKept = 20;

/** A picture in a reply. One from elsewhere waits for a click, for its address alone could carry data away. */
export function MarkdownPicture({ address: written, name }: { address: string; name: string }) {
  const address = use(HeldPicturesContext).get(written) ?? written;
  const sessionId = use(PictureSessionContext);
  const isRemote = /^https?:\/\//i.test(address);
  // Without a session no path is read as a local file, and the address falls through to the link
  // below.
  const path = sessionId && !isRemote ? fileAtAddress(address)?.path : undefined;
  const isLocal = path !== undefined && getPreviewCapability(path).human === "image";
  if (!isRemote && !isLocal && !isInlinePicture(address)) return <MarkdownLink href={address}>{name}</MarkdownLink>;
  return (
    // The picture may stand in a link, which a click on it must not follow.
    <span className="inline-block max-w-full align-top" onClick={keepFromLink}>
      {isRemote ? (
        <RemotePicture key={address} address={address} name={name} />
      ) : isLocal ? (
        <LocalPicture
          key={path}
          sessionId={sessionId!}
          path={path}
          name={name}
          fallback={<MarkdownLink href={address}>{name}</MarkdownLink>}
        />
      ) : (
        <InlinePicture address={address} name={name} />
      )}
    </span>
  );
}

function keepFromLink(event: MouseEvent): void {
  event.stopPropagation();
  // Stopping the event keeps a link around the picture from handling the click; this keeps the
  // browser from following it. The load button's own handler has run by then.
  event.preventDefault();
}

function RemotePicture({ address, name }: { address: string; name: string }) {
  // Read only when the component mounts, which is enough because its key is the address.
  const [picture, setPicture] = useState(fetched.get(address));
  const [isBusy, setIsBusy] = useState(false);
  const [failure, setFailure] = useState<string>();
  if (picture) return <InlinePicture address={picture} name={name} />;

  async function load() {
    setIsBusy(true);
    setFailure(undefined);
    try {
      fetched.set(address, await desktopAPI.fetchPicture(address));
      // A Map keeps the order of insertion, so the first key is the oldest: the 21st picture drops
      // the first. One already on display stays, since its component holds it in state.
      if (fetched.size > mostKept) fetched.delete(fetched.keys().next().value!);
      setPicture(fetched.get(address));
    } catch (error) {
      // No picture is set, so the button stays and another click tries again.
      setFailure(failureText(error));
    } finally {
      setIsBusy(false);
    }
  }
  return (
    <>
      <button
        type="button"
        title={address}
        aria-busy={isBusy}
        onClick={() => isBusy || void load()}
        className="flex max-w-full items-start gap-2 rounded-md border border-border bg-field px-3 py-2 text-start text-control transition-colors hover:bg-field-hover [&>svg]:mt-0.5 [&>svg]:size-4 [&>svg]:shrink-0"
      >
        {isBusy ? <Spinner /> : <ImageDown aria-hidden className="text-muted-foreground" />}
        <span className="min-w-0">
          点击加载：{name}
          <span className="line-clamp-3 font-mono text-caption break-all text-muted-foreground">{address}</span>
        </span>
      </button>
      {failure && (
        <span role="alert" className="mt-1 block text-caption text-danger">
          {failure} <MarkdownLink href={address}>在浏览器中打开</MarkdownLink>
        </span>
      )}
    </>
  );
}
