import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react';
import { t } from '../i18n';
import { Icon } from './icon';
import { Text, View } from './kit';
import { useTheme } from './theme';

export interface FileDropListeners {
  /** Whether drops are accepted now. */
  enabled: () => boolean;
  onOver: (over: boolean) => void;
  onFiles: (files: File[]) => void;
}

/** Listens for files that are dropped on an element, and ignores dragged texts and links. Returns a function that stops listening. */
export function listenFileDrop(element: HTMLElement, { enabled, onOver, onFiles }: FileDropListeners): () => void {
  const stop = new AbortController();
  const { signal } = stop;
  const on = (name: 'dragenter' | 'dragover' | 'dragleave' | 'drop', handle: (event: DragEvent, data: DataTransfer) => void) =>
    element.addEventListener(name, (event) => event.dataTransfer?.types.includes('Files') && handle(event, event.dataTransfer), { signal });
  // Counts the entered elements. The pointer enters the next child before it leaves the last one, so the count stays above 0 inside.
  let depth = 0;
  const leave = () => {
    if (depth > 0 && --depth === 0) onOver(false);
  };
  // A child that was removed under the pointer is outside the element by now, so its `dragleave` doesn't bubble up to it.
  const leaveRemoved = ({ target }: Event) => {
    if (!element.contains(target as Node)) leave();
  };
  on('dragenter', (event) => {
    event.preventDefault();
    if (!enabled()) return;
    event.target?.addEventListener('dragleave', leaveRemoved, { once: true, signal });
    if (++depth === 1) onOver(true);
  });
  on('dragover', (event, data) => {
    event.preventDefault();
    data.dropEffect = enabled() ? 'copy' : 'none';
  });
  on('dragleave', leave);
  on('drop', (event, { files }) => {
    // By default the window would open the file.
    event.preventDefault();
    if (depth > 0) onOver(false);
    depth = 0;
    if (enabled() && files.length > 0) onFiles([...files]);
  });
  return () => stop.abort();
}

export interface FileDropZoneProps {
  enabled: boolean;
  onFiles: (files: File[]) => void;
  children: ReactNode;
}

/** Fills its parent and accepts dropped files. */
export function FileDropZone({ enabled, onFiles, children }: FileDropZoneProps) {
  const { accent, dateChip, text } = useTheme();
  const box = useRef<HTMLDivElement>(null);
  const [over, setOver] = useState(false);
  const isEnabled = useEffectEvent(() => enabled);
  const take = useEffectEvent(onFiles);
  useEffect(() => listenFileDrop(box.current!, { enabled: () => isEnabled(), onOver: setOver, onFiles: (files) => take(files) }), []);
  return (
    <View ref={box} style={{ flex: 1 }}>
      {children}
      {over && (
        <View
          style={{
            position: 'absolute',
            inset: 12,
            zIndex: 10,
            alignItems: 'center',
            justifyContent: 'center',
            gap: 8,
            border: `2px dashed ${accent}`,
            borderRadius: 16,
            backgroundColor: dateChip,
            pointerEvents: 'none',
          }}
        >
          <Icon name="paperclip" size={32} color={accent} />
          <Text style={{ fontSize: 15, fontWeight: 600, textAlign: 'center', color: text }}>{t('shell_drop_files')}</Text>
        </View>
      )}
    </View>
  );
}
