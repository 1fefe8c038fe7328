import type { ModelRef } from '../../shared/config.ts';
import { modelRefIn } from '../rules/models.ts';
import { recordOf, textIn } from '../rules/values.ts';

export interface AppControlHandlers {
  switchModel?: (target: ModelRef & { sessionId: string }) => void;
  renameSession?: (renamed: { sessionId?: string; name: string }) => void;
}

/** The box steers the desktop: an agent switches its model, or a session has got a new name. */
export function dispatchAppControl(payload: unknown, handlers: AppControlHandlers): void {
  const { action, ...fields } = recordOf(payload);
  const sessionId = textIn(fields.sessionId);
  if (action === 'switch-model') {
    const model = modelRefIn(fields);
    if (sessionId && model) handlers.switchModel?.({ sessionId, ...model });
  } else if (action === 'rename-session') {
    handlers.renameSession?.({ sessionId: sessionId || undefined, name: textIn(fields.name) });
  }
}
