import { useCallback, useEffect, useMemo, useState } from 'react';
import { services } from '../../../core/services';
import { t } from '../../../i18n';
import { useLocale } from '../../../i18n/use-locale';
import { confirm } from '../../../ui/confirm';
import { useScreenOptions, type Navigation, type ScreenProps } from '../../../ui/stack';
import { HeaderButton } from '../../../ui/stack-header';
import { View } from '../../../ui/kit';
import { MessageMenu, type MenuEntry } from '../../../ui/menus';
import { ErrorLine, Hint, useAction } from '../../../ui/screen-kit';
import { useTheme } from '../../../ui/theme';
import { useStore } from '../../../ui/use-store';
import { muteChoices } from '../../list/mute';
import { GENERAL, placeTitle, topicPermissions } from '../../topics/topic-rules';
import { type TopicRow, type TopicState, type TopicStore, topicTitle } from '../../topics/topics';
import { useRefresh } from '../use-refresh';
import { type Forum, showsGoneTopic, TopicList } from './topic-list';
import { TopicRowView } from './topic-row';

interface OpenMenu {
  topicId: string;
  /** Shows the mute choices instead of the topic's other actions. */
  mute: boolean;
}

/** The list of topics of a group whose messages are in topics. */
export function TopicsScreen({ route, navigation }: ScreenProps<{ id: string }>) {
  useLocale();
  const { background, accent } = useTheme();
  const { id } = route.params;
  const { chats, session } = services();
  const me = useStore(session.state, ({ user }) => user?.id ?? 0);
  const list = useMemo(() => new TopicList(chats, id), [chats, id]);
  const { topics } = list;
  const state = useStore(topics.state);
  const forum = useStore(list.forum);
  const { error: actionError, run } = useAction();
  useEffect(() => list.follow(), [list]);
  const loadError = useRefresh(useCallback(() => list.refresh(), [list]));
  const error = actionError ?? loadError;
  useEffect(() => leaveGoneTopics(navigation, id, state), [navigation, id, state]);

  const canAdd = state.forum && forum.detail !== null && !forum.noKey;
  const add = useMemo(
    () =>
      canAdd && (
        <HeaderButton
          icon="plus"
          label={t('topic_new')}
          color={accent}
          onPress={() => navigation.navigate('TopicEdit', { id, topicId: null })}
        />
      ),
    [canAdd, accent, navigation, id],
  );
  const title = forum.detail?.title;
  useScreenOptions({ title: title ? placeTitle(title, t('topics_title')) : t('topics_title'), right: add });

  const [menu, setMenu] = useState<OpenMenu | null>(null);
  const chosen = menu && state.rows.find((topic) => topic.id === menu.topicId);
  const open = useCallback(
    (topic: TopicRow) => navigation.navigate('Chat', { id, topic: topic.id, topicTitle: topicTitle(topic) }),
    [navigation, id],
  );
  const openMenu = useCallback((topic: TopicRow) => setMenu({ topicId: topic.id, mute: false }), []);
  const entries = (topic: TopicRow): readonly MenuEntry[] =>
    menu?.mute
      ? muteEntries(topic, topics, run)
      : topicEntries(topic, forum, me, topics, run, {
          edit: () => navigation.navigate('TopicEdit', { id, topicId: topic.id }),
          mute: () => setMenu({ topicId: topic.id, mute: true }),
        });
  const actions = chosen ? entries(chosen) : [];
  return (
    <View style={{ flex: 1, overflowY: 'auto', scrollbarWidth: 'thin', backgroundColor: background }}>
      {state.loaded && !state.forum && <Note>{t('topics_off')}</Note>}
      <View style={{ flex: 'none', padding: error ? '12px 16px' : 0 }}>
        <ErrorLine text={error} />
      </View>
      {state.rows.length === 0 && !error && <Note>{t('loading')}</Note>}
      {state.rows.map((topic) => (
        <TopicRowView key={topic.id} topic={topic} chatMuted={forum.detail?.muted_until ?? null} onOpen={open} onMenu={openMenu} />
      ))}
      <MessageMenu key={String(menu?.mute)} visible={actions.length > 0} actions={actions} onClose={() => setMenu(null)} />
    </View>
  );
}

const Note = ({ children }: { children: string }) => (
  <View style={{ flex: 'none', alignItems: 'center', padding: 16, textAlign: 'center' }}>
    <Hint>{children}</Hint>
  </View>
);

/** Closes the chat of a deleted topic, and every screen above it. */
function leaveGoneTopics(navigation: Navigation, id: string, state: TopicState) {
  const above = navigation.above();
  const gone = above.findIndex((route) => showsGoneTopic(route, id, state));
  if (gone < 0) return;
  const { name, params } = above[gone - 1] ?? { name: 'Topics', params: { id } };
  navigation.navigate(name, params);
}

type Run = (action: () => Promise<unknown>) => unknown;

function topicEntries(
  topic: TopicRow,
  { detail, noKey }: Forum,
  me: number,
  topics: TopicStore,
  run: Run,
  open: { edit: () => void; mute: () => void },
): readonly MenuEntry[] {
  if (!detail || topic.id === GENERAL) return [];
  const may = topicPermissions(topic, detail, me, noKey);
  const { id, title, closed, pinned_order: order } = topic;
  const pinned = order !== null;
  const remove = () => void run(() => topics.remove(id));
  const all: readonly (MenuEntry & { may: boolean })[] = [
    { may: may.edit, title: t('topic_edit'), icon: 'settings', onPress: open.edit },
    {
      may: may.close,
      title: t(closed ? 'topic_reopen' : 'topic_close'),
      icon: 'lock',
      onPress: () => void run(() => topics.setClosed(id, !closed)),
    },
    {
      may: may.pin,
      title: t(pinned ? 'topic_unpin' : 'topic_pin'),
      icon: 'pin',
      onPress: () => void run(() => topics.setPinned(id, !pinned)),
    },
    { may: may.mute, title: t('topic_mute'), icon: 'bell', onPress: open.mute },
    {
      may: may.remove,
      title: t('topic_delete'),
      icon: 'trash',
      danger: true,
      onPress: () => confirm({ title: t('topic_delete_confirm', { title }), action: t('topic_delete') }, remove),
    },
  ];
  return all.filter((entry) => entry.may);
}

const muteEntries = ({ id, muted_until: until }: TopicRow, topics: TopicStore, run: Run): readonly MenuEntry[] =>
  muteChoices(until).map(({ value, title, current }) => ({
    title,
    checked: current,
    onPress: () => void run(() => topics.mute(id, value)),
  }));
