/** A page with nothing but a list of 10,000 messages, rendered by the product's feed or by the plain list library. */
import { useVirtualizer } from '@tanstack/react-virtual';
import { createRef, useImperativeHandle, useRef } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { createStore } from '../../mobile/src/core/store';
import { Feed, type FeedHandle } from '../../mobile/src/ui/feed';
import { useStore } from '../../mobile/src/ui/use-store';

export interface TestRow {
  kind: string;
  key: string;
  lines: number;
}

const rowOf = (at: number): TestRow => ({ kind: 'item', key: `m${at}`, lines: 1 + ((at * 7919) % 14) });
const Message = ({ row }: { row: TestRow }) => (
  <div style={{ padding: '4px 8px', lineHeight: '20px', whiteSpace: 'pre' }}>{Array(row.lines).fill(row.key).join('\n')}</div>
);
const draw = (row: TestRow) => <Message row={row} />;

interface State {
  rows: readonly TestRow[];
  older: boolean;
}

interface Lab {
  /** Shows the rows m{from} to m{to - 1}, with a date heading before each row that `days` names. */
  show(from: number, to: number, days?: readonly number[]): void;
  reveal(key: string): void;
  older: number;
  visible: readonly string[];
}

declare global {
  interface Window {
    lab: Lab;
  }
}

const handle = createRef<FeedHandle>();
const state = createStore<State>({ rows: [], older: true });

function Ours() {
  const { rows, older } = useStore(state, (value) => value);
  return (
    <Feed
      ref={handle}
      rows={rows}
      draw={draw}
      older={older}
      newest
      onOlder={() => void lab.older++}
      onVisible={(rows) => (lab.visible = rows.map(({ key }) => key))}
    />
  );
}

const bareHandle = createRef<(at: number) => void>();

function Bare() {
  const { rows } = useStore(state, (value) => value);
  const box = useRef<HTMLDivElement>(null);
  // oxlint-disable-next-line react/incompatible-library -- The React compiler isn't used here.
  const list = useVirtualizer({ count: rows.length, getScrollElement: () => box.current, estimateSize: () => 80, overscan: 8 });
  useImperativeHandle(bareHandle, () => (at: number) => list.scrollToIndex(at, { align: 'center' }));
  return (
    <div ref={box} style={{ flex: 1, minHeight: 0, overflowY: 'auto' }}>
      <div style={{ position: 'relative', height: list.getTotalSize() }}>
        {list.getVirtualItems().map(({ key, index, start }) => (
          <div
            key={key}
            data-index={index}
            data-key={rows[index]!.key}
            ref={list.measureElement}
            style={{ position: 'absolute', insetInline: 0, top: 0, transform: `translateY(${start}px)` }}
          >
            {draw(rows[index]!)}
          </div>
        ))}
      </div>
    </div>
  );
}

const bare = document.title === 'bare';
const lab: Lab = {
  older: 0,
  visible: [],
  show(from, to, days = []) {
    const rows = Array.from({ length: to - from }, (_, at) => rowOf(from + at));
    const withDays = rows.flatMap((row) =>
      days.some((day) => row.key === `m${day}`) ? [{ kind: 'day', key: `day:${row.key}`, lines: 1 }, row] : [row],
    );
    flushSync(() => state.set({ rows: withDays, older: from > 0 }));
  },
  reveal: (key) => void (bare ? bareHandle.current!(Number(key.slice(1))) : handle.current!.reveal(key)),
};
window.lab = lab;
createRoot(document.getElementById('root')!).render(bare ? <Bare /> : <Ours />);
