import { askingForYou } from '../../box/fixtures.ts';
import { pageWithBox } from '../config.ts';

/** Everything that asks the user. `?window=` shows one session alone. */
export default () => pageWithBox('cards', askingForYou);
