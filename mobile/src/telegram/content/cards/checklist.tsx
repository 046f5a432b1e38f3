import { t } from '../../../i18n';
import { accountNames, type td } from '../../../tg-core';
import { View } from '../../../ui/kit';
import { CheckBox } from '../check-box';
import { EntityText } from '../entity-text';
import type { ContentProps, PropsOf } from '../props';
import { Card, Line } from './card';

const isDone = ({ completion_date }: td.checklistTask) => completion_date > 0;

export function ChecklistContent({ account, content: { list }, onLink }: PropsOf<'messageChecklist'>) {
  const done = list.tasks.filter(isDone).length;
  return (
    <Card>
      <EntityText text={list.title} account={account} onLink={onLink} style={{ fontWeight: 700 }} />
      {list.tasks.map((task) => (
        <Task key={task.id} task={task} account={account} onLink={onLink} />
      ))}
      <Line muted>{t('tg_checklist_progress', { done, total: list.tasks.length })}</Line>
    </Card>
  );
}

function Task({ task, account, onLink }: Pick<ContentProps, 'account' | 'onLink'> & { task: td.checklistTask }) {
  const done = isDone(task);
  return (
    <View style={{ flexDirection: 'row', gap: 8 }}>
      <CheckBox checked={done} label={task.text.text} radius={9} />
      <View style={{ flex: 1 }}>
        <EntityText text={task.text} account={account} onLink={onLink} />
        {done && task.completed_by && <Line muted>{accountNames(account)(task.completed_by)}</Line>}
      </View>
    </View>
  );
}
