import type { UpdateTarget } from '../../../shared/box-services.ts';
import type { CompatibilityCard } from '../upgrade/compatibility.ts';

/** Updates of the desktop, the box and its tools, as the shell and the settings drive them. */
export interface UpdateFlows {
  boxUpgrading: boolean;
  desktopRestarting: boolean;
  /** Something is being updated now. */
  inFlight: boolean;
  /** The offer at the top of the window, when there is one. */
  offered: boolean;
  /** One of the two questions is open. */
  asking: boolean;
  askServerUpdate: () => void;
  runCliUpdate: (target: UpdateTarget) => void;
  runDesktopDownload: () => void;
}

export function useUpdateFlows(_inputs: {
  card: CompatibilityCard;
  rereadVersions: () => void;
}): UpdateFlows {
  return {
    boxUpgrading: false,
    desktopRestarting: false,
    inFlight: false,
    offered: false,
    asking: false,
    askServerUpdate: () => {},
    runCliUpdate: () => {},
    runDesktopDownload: () => {},
  };
}
