/** The call's page starts here. The call lasts as long as the page. */
import '../foundation/theme/base.css';
import { createRoot } from 'react-dom/client';
import { getBreloPreload } from '../foundation/bridge.ts';
import { Call } from './call.ts';
import { CallApp } from './call-app.tsx';

const call = new Call(getBreloPreload()?.call);
void call.connect();
window.addEventListener('pagehide', () => call.end());
createRoot(document.getElementById('root')!).render(<CallApp call={call} />);
