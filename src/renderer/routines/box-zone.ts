/** The box's time zone, in which it fires every schedule. The summary names it, which the window always keeps. */
import { create } from 'zustand';
import { ofBox } from '../foundation/box-left.ts';

const useZone = ofBox(create<{ zone?: string }>(() => ({})));

export const tellBoxZone = (zone: string): void => useZone.setState({ zone });

/** Undefined until the box has told: then this machine's is the best guess. */
export const useBoxZone = (): string | undefined => useZone(({ zone }) => zone);
