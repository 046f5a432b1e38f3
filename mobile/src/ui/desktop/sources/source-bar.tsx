import { useLayoutEffect, useRef } from 'react';
import { t } from '../../../i18n';
import { arrowKeys } from '../../arrow-keys';
import { ChipStrip } from '../../chip-strip';
import { View } from '../../kit';
import { prefersReducedMotion, useTheme } from '../../theme';
import { SIZE } from '../../tokens';
import { Chip } from '../../chip';
import type { SourceKey } from '../shell-store';
import type { SourceInfo } from './sources';

export interface SourceBarProps {
  infos: readonly SourceInfo[];
  selected: SourceKey;
  canAdd: boolean;
  mode: 'full' | 'rail';
  onSelect: (source: SourceKey) => void;
  onAdd: () => void;
}

const MARGIN = 10;

/** The scroll offset at which a button is fully visible; null if it already is. */
export function revealOffset({ x, width }: { x: number; width: number }, visible: number, offset: number): number | null {
  if (x - MARGIN < offset) return offset === 0 ? null : Math.max(0, x - MARGIN);
  const beyond = x + width + MARGIN - visible;
  return beyond > offset ? beyond : null;
}

/** The buttons that select the source of the chat list. */
export function SourceBar({ infos, selected, canAdd, mode, onSelect, onAdd }: SourceBarProps) {
  const { line } = useTheme();
  const strip = useRef<HTMLDivElement>(null);
  const rail = mode === 'rail';
  useLayoutEffect(() => {
    const element = strip.current!;
    const reveal = (behavior: ScrollBehavior) => {
      const button = element.querySelector<HTMLElement>('[aria-selected="true"]');
      if (!button) return;
      const left = revealOffset({ x: button.offsetLeft, width: button.offsetWidth }, element.clientWidth, element.scrollLeft);
      if (left !== null) element.scrollTo({ left, behavior });
    };
    reveal(prefersReducedMotion() ? 'instant' : 'smooth');
    const observer = new ResizeObserver(() => reveal('instant'));
    observer.observe(element);
    return () => observer.disconnect();
  }, [selected, rail]);

  const chips = infos.map(({ key, label, short, full, unread }) => (
    <Chip
      key={key}
      kind="source"
      fit={!rail}
      label={rail ? short : label}
      count={unread}
      active={key === selected}
      title={full}
      accessibilityLabel={unread > 0 ? t('shell_source_unread', { name: full, count: unread }) : full}
      onPress={() => onSelect(key)}
    />
  ));
  const add = canAdd && (
    <Chip
      kind="source"
      fit
      label=""
      icon="plus"
      active={false}
      title={t('shell_add_account_label')}
      accessibilityLabel={t('shell_add_account_label')}
      onPress={onAdd}
    />
  );
  if (rail)
    return (
      <View style={{ flex: 'none', gap: 6, padding: '10px 8px 8px', borderBottom: `1px solid ${line}` }}>
        <View ref={strip} role="tablist" aria-orientation="vertical" onKeyDown={arrowKeys('tab', true)} style={{ gap: 6 }}>
          {chips.map((chip) => (
            <View key={chip.key} style={{ flexDirection: 'row', height: SIZE.sourceButton }}>
              {chip}
            </View>
          ))}
        </View>
        {add && <View style={{ alignSelf: 'center' }}>{add}</View>}
      </View>
    );
  return (
    <View
      style={{ flex: 'none', flexDirection: 'row', alignItems: 'flex-end', gap: 6, paddingRight: 10, borderBottom: `1px solid ${line}` }}
    >
      <ChipStrip
        ref={strip}
        role="tablist"
        onKeyDown={arrowKeys('tab', true)}
        // Room for the counters on the buttons' corners, which a scrolling strip would cut off.
        style={{ flex: 1, padding: MARGIN }}
      >
        {chips}
      </ChipStrip>
      {add && <View style={{ flex: 'none', paddingBottom: MARGIN }}>{add}</View>}
    </View>
  );
}
