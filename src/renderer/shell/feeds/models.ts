/** Which models there are, which of them can be picked, and which one each session uses. */
import { refreshModelCatalog } from '../../foundation/model-catalog.ts';
import { onLineBack, readOnConnect, useSubscriptions } from '../../foundation/subscriptions.ts';
import { refreshModelsPicker } from '../../models/picker-view.ts';
import { refreshSessionChoices } from '../../models/session-choice.ts';

export function useModelsFeed(): void {
  useSubscriptions(api => {
    const readModels = () => {
      refreshModelCatalog();
      void refreshModelsPicker();
    };
    const readChoices = () => {
      void refreshModelsPicker();
      void refreshSessionChoices();
    };
    return [
      readOnConnect(api, refreshModelCatalog),
      // Their first reading is the first view's.
      onLineBack(api, readChoices),
      api.onModelsUpdated?.(readModels),
      api.onModelPrefsUpdated?.(readChoices),
    ];
  });
}
