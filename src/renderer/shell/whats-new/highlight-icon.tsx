/*
 * Looks up the icon that a release note names and draws it at 16 pixels, hidden from screen
 * readers.
 */
import {
  ArrowLeftRight,
  Bell,
  CalendarClock,
  Folder,
  Gauge,
  GitBranch,
  type LucideIcon,
  MessageSquare,
  Mic,
  RefreshCw,
  Repeat,
  Settings,
  Shield,
  Sparkles,
  Terminal,
  Zap,
} from 'lucide-react';

/** The icons that release notes may name. */
const WHATS_NEW_ICONS: ReadonlyMap<unknown, LucideIcon> = new Map([
  ['sparkles', Sparkles],
  ['repeat', Repeat],
  ['arrow-left-right', ArrowLeftRight],
  ['refresh-cw', RefreshCw],
  ['zap', Zap],
  ['message-square', MessageSquare],
  ['terminal', Terminal],
  ['folder', Folder],
  ['settings', Settings],
  ['shield', Shield],
  ['bell', Bell],
  ['mic', Mic],
  ['gauge', Gauge],
  ['git-branch', GitBranch],
  ['calendar-clock', CalendarClock],
]);

export function HighlightIcon({ name }: { name: unknown }) {
  // The name may be any value: 'bell' gives Bell, while undefined, a number or 'Bell' with a
  // capital miss the map and give Sparkles.
  const Icon = WHATS_NEW_ICONS.get(name) ?? Sparkles;
  return <Icon size={16} aria-hidden="true" />;
}
