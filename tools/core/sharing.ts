/** Whom a Core lets in besides its owner: invitations, and what has been granted for them. */
import { randomBytes } from "node:crypto";
import { createSocket } from "node:dgram";
import { pinOf } from "@riziro/desktop/certificates";
import {
  coreDiscovery,
  isInvitationDuration,
  type CoreAdvertisement,
  type CoreInvitation,
  type CoreSharing,
} from "@riziro/shared/core";

/**
 * Keeps two lists in memory: open invitations and the bindings made from them. `createInvitation`
 * puts a token into the first, `accept` trades it for a credential in the second, and `isBound`
 * recognizes that credential until it expires or is revoked. The owner's operations are reached by
 * name through `run`, and `advertise` answers searches in the local network separately from all
 * this.
 */
interface SharingOptions {
  coreId: string;
  name: string;
  /** Where it can be reached, over TLS. */
  endpoints(): readonly string[];
  /** Its certificate in PEM. */
  cert: string | undefined;
}

/**
 * Without `expiresAt` it holds until it is revoked.
 */
interface Binding {
  id: string;
  name: string;
  credential: string;
  createdAt: number;
  expiresAt?: number;
}

export function createSharing({ coreId, name, endpoints, cert }: SharingOptions) {
  const invitations = new Map<string, CoreInvitation>();
  let bindings: Binding[] = [];
  let isEnabled = true;
  // Needs a certificate. `createInvitation` checks for one, whereas `advertise` relies on its
  // caller.
  const pin = () => ({ algorithm: "spki-sha256" as const, value: pinOf(cert!) });

  const operations: Record<string, (...args: never[]) => unknown> = {
    state: (): CoreSharing => ({
      isPossible: cert !== undefined,
      isEnabled,
      bindings: bindings.map(({ credential: _, ...binding }) => binding),
    }),
    // Turning it off drops the open invitations, so turning it on again does not revive them.
    // Existing bindings stay.
    setEnabled(enabled: boolean) {
      isEnabled = enabled;
      if (!enabled) invitations.clear();
      return operations.state!();
    },
    // The two durations start at different times. The default of 600 seconds runs from now,
    // 600,000 ms; the one for the binding only travels along and starts when the invitation is
    // accepted.
    createInvitation(ttlSeconds = 600, bindingTtlSeconds?: number): CoreInvitation {
      if (!cert || !isEnabled) throw new Error("当前 Core 共享不可用。");
      if (!isInvitationDuration(ttlSeconds)) throw new Error("邀请时长无效");
      const invitation: CoreInvitation = {
        version: 1,
        coreId,
        name,
        endpoints: endpoints(),
        pin: pin(),
        invitationToken: randomBytes(32).toString("base64url"),
        expiresAt: Date.now() + ttlSeconds * 1000,
        ...(bindingTtlSeconds != null && { bindingTtlSeconds }),
      };
      invitations.set(invitation.invitationToken, invitation);
      return invitation;
    },
    // An unknown id changes nothing and still returns the state.
    revoke(id: string) {
      bindings = bindings.filter((binding) => binding.id !== id);
      return operations.state!();
    },
  };

  return {
    isBound: (credential: string) =>
      bindings.some((each) => each.credential === credential && (each.expiresAt ?? Infinity) > Date.now()),
    accept({ invitationToken, clientName }: { invitationToken: string; clientName: string }) {
      const invitation = invitations.get(invitationToken);
      // Removed before it is examined, so a token works once at most, and an expired one is gone
      // as well.
      invitations.delete(invitationToken);
      if (!invitation || invitation.expiresAt <= Date.now()) return undefined;
      // Counted from the acceptance: 3600 gives an end 3,600,000 ms from then.
      const ttl = invitation.bindingTtlSeconds;
      const binding: Binding = {
        id: crypto.randomUUID(),
        name: clientName,
        createdAt: Date.now(),
        credential: randomBytes(32).toString("base64url"),
        ...(ttl !== undefined && { expiresAt: Date.now() + ttl * 1000 }),
      };
      bindings.push(binding);
      // The one answer that holds the credential; `state` leaves it out.
      const { id: bindingId, credential, expiresAt } = binding;
      return { coreId, name, bindingId, credential, expiresAt };
    },
    run: (operation: string, args: readonly unknown[]) => operations[operation]!(...(args as never[])),
    /** Answers who looks for it in the network of `address`. */
    advertise(address: string): () => void {
      const { group, port, question } = coreDiscovery;
      const socket = createSocket({ type: "udp4", reuseAddr: true });
      socket.on("message", (datagram, from) => {
        // Anything but the exact question gets no answer.
        if (datagram.toString() !== question) return;
        const about = { protocol: "riziro-core-discovery", version: 1, kind: "advertisement" } as const;
        // Made for each question, so it names the endpoints of that moment.
        const answer: CoreAdvertisement = { ...about, coreId, pin: pin(), endpoints: endpoints() };
        socket.send(JSON.stringify(answer), from.port, from.address);
      });
      // Joining the group has to wait until the socket is bound.
      socket.bind(port, () => {
        socket.addMembership(group, address);
        socket.setMulticastInterface(address);
      });
      return () => void socket.close();
    },
  };
}
