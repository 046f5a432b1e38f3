import type { Folder } from '../../../chats';
import { t, type TextKey } from '../../../i18n';
import type { TgFolder, TgList } from '../../../tg-core';
import { ChipStrip } from '../../chip-strip';
import { Icon } from '../../icon';
import { Pressable, View } from '../../kit';
import { useTheme } from '../../theme';
import { SIZE } from '../../tokens';
import { Chip } from '../../chip';
import type { QuickFilter } from '../shell-store';

const FILTERS: Record<QuickFilter, TextKey> = {
  all: 'shell_folder_all',
  unread: 'shell_folder_unread',
  personal: 'shell_folder_personal',
  groups: 'shell_folder_groups',
};

/** The quick filters of the source "all". */
export const QuickFilterChips = ({ active, onPick }: { active: QuickFilter; onPick: (filter: QuickFilter) => void }) => (
  <ChipStrip>
    {(Object.keys(FILTERS) as QuickFilter[]).map((filter) => (
      <Chip key={filter} label={t(FILTERS[filter])} active={filter === active} onPress={() => onPick(filter)} />
    ))}
  </ChipStrip>
);

export interface FolderChipsProps {
  folders: readonly TgFolder[];
  active: TgList;
  onPick: (list: TgList) => void;
}

/** The lists of one Telegram account. */
export function FolderChips({ folders, active, onPick }: FolderChipsProps) {
  const lists = [
    { key: 'main', label: t('tg_list_all_chats') },
    ...folders.map(({ id, name }) => ({ key: `folder:${id}`, label: name.text.text })),
    { key: 'archive', label: t('tg_list_archive') },
  ];
  return (
    <ChipStrip>
      {lists.map(({ key, label }) => (
        <Chip key={key} label={label} active={key === active} onPress={() => onPick(key)} />
      ))}
    </ChipStrip>
  );
}

export interface OurFolderChipsProps {
  folders: readonly Folder[];
  folder: Folder | null;
  onPick: (folder: Folder | null) => void;
  onEdit: (folder: Folder) => void;
  onNew: () => void;
  archivedCount: number;
  onArchive: () => void;
}

/** The user's folders of team chats. */
export function OurFolderChips({ folders, folder, onPick, onEdit, onNew, archivedCount, onArchive }: OurFolderChipsProps) {
  const { line, muted, hover, panel, accent } = useTheme();
  return (
    <View style={{ flex: 'none', flexDirection: 'row' }}>
      <ChipStrip style={{ flex: '0 1 auto', paddingRight: 3 }}>
        <Chip label={t('folder_all')} active={!folder} onPress={() => onPick(null)} />
        {folders.map((one) => (
          <Chip
            key={one.id}
            label={one.name}
            active={one.id === folder?.id}
            onPress={() => onPick(one)}
            onLongPress={() => onEdit(one)}
            onContextMenu={(event) => {
              event.preventDefault();
              onEdit(one);
            }}
          />
        ))}
        {archivedCount > 0 && <Chip label={t('shell_folder_archive')} active={false} onPress={onArchive} />}
      </ChipStrip>
      {/* Outside the strip: two folders would already push it out of view. */}
      <Pressable
        aria-label={t('folder_new')}
        title={t('folder_new')}
        onPress={onNew}
        style={({ hovered, focused }) => ({
          flex: 'none',
          margin: '2px 10px 0 3px',
          width: SIZE.folderChip,
          height: SIZE.folderChip,
          alignItems: 'center',
          justifyContent: 'center',
          border: `1px solid ${line}`,
          borderRadius: '50%',
          backgroundColor: hovered ? hover : panel,
          outline: focused ? `2px solid ${accent}` : 'none',
          outlineOffset: 1,
        })}
      >
        <Icon name="plus" size={16} color={muted} />
      </Pressable>
    </View>
  );
}
