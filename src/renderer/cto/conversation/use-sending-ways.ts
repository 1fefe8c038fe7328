import { useEffect } from 'react';
import type { ComposerController } from '../../composer/controller.ts';
import type { ModelChoice } from '../../composer/model-choice.ts';
import { isEqual } from '../../rules/keep-same.ts';
import type { SessionModelChoice } from '../../rules/models.ts';
import type { Admission } from './admission.ts';

function choose(model: ModelChoice, choice: SessionModelChoice): void {
  if (isEqual(model.fields.choice, choice)) return;
  if (choice.kind === 'auto') model.selectAuto();
  else model.selectModel(choice.kind === 'model' ? choice.model : null);
}

/**
 * Each look and each session has a composer of its own. The next one takes over plan mode, and a model that the box
 * hasn't heard of yet: another device may have chosen since.
 */
export function useSendingWays(composer: ComposerController, admission: Admission): void {
  useEffect(() => {
    const { ways, model } = admission;
    const { planOn, choice = model?.untold } = ways.getState();
    admission.model = composer.model;
    // Also when it is so already: the box may still be telling how the session last ran.
    if (planOn !== undefined) composer.setPlanOn(planOn);
    if (choice) choose(composer.model, choice);
    const stops = [
      composer.store.subscribe((now, before) => {
        if (now.planOn !== before.planOn) ways.setState({ planOn: now.planOn });
      }),
      composer.model.store.subscribe((now, before) => {
        if (now.choice !== before.choice) ways.setState(({ choice }) => ({ choice: choice && now.choice }));
      }),
      ways.subscribe((now, before) => {
        if (now.planOn !== before.planOn && now.planOn !== composer.fields.planOn)
          composer.setPlanOn(now.planOn ?? false);
        if (now.choice && now.choice !== before.choice) choose(composer.model, now.choice);
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [composer, admission]);
}
