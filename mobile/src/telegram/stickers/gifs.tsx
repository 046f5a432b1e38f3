import { useEffect, useMemo, useState } from 'react';
import { t } from '../../i18n';
import { sendContent, sendGif, type td, type TgAccount } from '../../tg-core';
import { Pressable } from '../../ui/kit';
import { SearchBox } from '../../ui/search-box';
import { focusRing, useTheme } from '../../ui/theme';
import { useStore } from '../../ui/use-store';
import type { TgDraft } from '../chat/draft';
import { useDebouncedText } from '../search/use-debounced-text';
import { type Gif, GifList } from './gif-list';
import { PanelGrid } from './panel-grid';

const ignore = () => {};

function gifContent({ animation, width, height, duration }: td.animation): td.inputMessageAnimation {
  const file = { '@type': 'inputFileId', id: animation.id } as const;
  return { '@type': 'inputMessageAnimation', animation: { '@type': 'inputAnimation', animation: file, width, height, duration } };
}

export interface GifsProps {
  account: TgAccount;
  chatId: number;
  draft: TgDraft;
  send: (task: () => Promise<unknown>) => void;
}

/** The saved GIFs, and a search for others. */
export function Gifs({ account, chatId, draft, send }: GifsProps) {
  const { accent, line } = useTheme();
  const [query, setQuery] = useState('');
  const list = useMemo(() => new GifList(account, chatId), [account, chatId]);
  const gifs = useStore(list.gifs);
  const wanted = useDebouncedText(query);
  useEffect(() => void list.find(wanted).catch(ignore), [list, wanted]);
  const { client } = account;
  const sendOne = ({ animation, result }: Gif) =>
    send(async () => {
      const { topic } = draft;
      if (!result) return sendContent({ client, chatId, topic }, gifContent(animation));
      await sendGif(client, chatId, topic ?? null, result.queryId, result.id);
      draft.saveAgain();
    });
  return (
    <>
      <SearchBox label={t('tg_gifs_search')} value={query} onChange={setQuery} />
      <PanelGrid key={wanted} columns={2} onEndNear={() => void list.more().catch(ignore)}>
        {gifs.map((gif) => {
          const { file_name, minithumbnail, animation } = gif.animation;
          return (
            <Pressable
              key={gif.result?.id ?? animation.id}
              aria-label={file_name || t('tg_stickers_gifs')}
              onPress={() => sendOne(gif)}
              style={({ focused }) => ({ ...focusRing(focused, accent), height: 120, backgroundColor: line })}
            >
              {minithumbnail && (
                <img
                  src={`data:image/jpeg;base64,${minithumbnail.data}`}
                  alt=""
                  draggable={false}
                  style={{ width: '100%', height: '100%', objectFit: 'cover' }}
                />
              )}
            </Pressable>
          );
        })}
      </PanelGrid>
    </>
  );
}
