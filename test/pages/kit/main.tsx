import { draw, query } from '../page.tsx';
import { FLOATING } from './floating.tsx';
import { Sheet } from './sheet.tsx';

const Floating = FLOATING[query.get('piece') ?? ''];
draw(Floating ? <Floating /> : <Sheet />);
