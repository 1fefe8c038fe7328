/** What the header is told of the forge, and what it may ask for. */
import type { ForgeCheck, ForgeKind, ForgeView, PullRequest, ShipProposal } from '../../../shared/forge.ts';

export interface ForgeFacts {
  /** The box holds a sign-in. */
  connected: boolean;
  /** Null for a folder that is on no forge. */
  kind: ForgeKind | null;
  pr: PullRequest | null;
  checks: ForgeCheck[];
  branch: string | null;
  base: string | null;
  view: ForgeView | null;
  viewMissing: boolean;
}

export interface ShipAndMerge {
  /** Null while it is being drafted. */
  proposal: ShipProposal | null;
  shipBusy: boolean;
  shipError: string | null;
  justShipped: boolean;
  mergeBusy: boolean;
  mergeError: string | null;
}

export interface HeaderForge extends ForgeFacts, ShipAndMerge {
  viewOutdated: boolean;
  offerDismissed: boolean;
  onEnsureShipPreview: () => void;
  onCreatePr: () => void;
  onMerge: (pr: PullRequest) => void;
  onReviewChanges: () => void;
  onOpenExternal: (url: string) => void;
  /** Not where nobody can write to the agent. */
  onFillComposer?: (text: string) => void;
  onConnect: () => void;
  onDismissConnect: () => void;
}

/** Only where the box knows which forge the repository lives on. */
export const shouldOfferForgeConnect = ({ connected, kind, offerDismissed }: HeaderForge): boolean =>
  !connected && !offerDismissed && kind !== null;
