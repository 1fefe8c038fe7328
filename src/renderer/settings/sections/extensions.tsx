/*
 * Stacks the extension settings into cards. Plugins goes into a joined card without a title, while
 * LaunchOptions stands bare because it draws its own card, or nothing at all.
 */
import { GroupCard } from '../page-parts.tsx';
import { Forge } from './forge.tsx';
import { LaunchOptions } from './launch-options.tsx';
import { Plugins } from './plugins.tsx';
import { References } from './references.tsx';
import { Registries } from './registries.tsx';

export const ExtensionsSection = () => (
  <>
    <GroupCard joined>
      <Plugins />
    </GroupCard>
    <GroupCard title="Forge">
      <Forge />
    </GroupCard>
    <GroupCard title="Skill registries">
      <Registries />
    </GroupCard>
    <GroupCard title="References">
      <References />
    </GroupCard>
    <LaunchOptions />
  </>
);
