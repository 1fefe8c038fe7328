/*
 * Each of the three components takes the update flows and draws nothing.
 */
import type { UpdateFlows } from './use-update-flows.ts';

export const InFlightUpdateBar = (_props: { flows: UpdateFlows }) => null;
export const UpdatesBar = (_props: { flows: UpdateFlows }) => null;
export const UpdateQuestions = (_props: { flows: UpdateFlows }) => null;
