import '../../../src/renderer/foundation/theme/base.css';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { applyTheme } from '../../../src/renderer/foundation/theme/theme.ts';
import { FLOATING } from './floating.tsx';
import { Sheet } from './sheet.tsx';

const query = new URLSearchParams(location.search);
applyTheme(query.get('theme') === 'light' ? 'light' : 'dark');

const Floating = FLOATING[query.get('piece') ?? ''];
createRoot(document.getElementById('root')!).render(
  <StrictMode>{Floating ? <Floating /> : <Sheet />}</StrictMode>,
);
