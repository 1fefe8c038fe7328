import { Phone } from 'lucide-react';
import { getBreloPreload } from '../foundation/bridge.ts';
import { IconButton } from '../foundation/kit/buttons.tsx';
import { useStore } from '../foundation/store/store.ts';

/** Opens the window of a voice call, or brings a parked one back. Only for builds with `voiceUi`. */
export function CallButton() {
  const isEnabled = useStore(state => state.cto?.enabled === true);
  const call = getBreloPreload()?.call;
  if (!isEnabled || !call) return null;
  return <IconButton label="Call the CTO" icon={<Phone size={16} />} onClick={() => void call.show()} />;
}
