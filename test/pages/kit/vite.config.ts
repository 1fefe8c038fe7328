import { pageConfig } from '../config.ts';

/** The kit on one page. */
export default pageConfig('kit');
