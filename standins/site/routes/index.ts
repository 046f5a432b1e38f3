import type { AddRoutes } from '../http';
import { alerts } from './alerts';
import { calls } from './calls';
import { conversations } from './conversations';
import { files } from './files';
import { folders } from './folders';
import { groupCalls } from './group-calls';
import { instagram } from './instagram';
import { keys } from './keys';
import { marks } from './marks';
import { members } from './members';
import { messages } from './messages';
import { owners } from './owners';
import { people } from './people';
import { previews } from './previews';
import { profile } from './profile';
import { reactions } from './reactions';
import { realtime } from './realtime';
import { scheduled } from './scheduled';
import { secrets } from './secrets';
import { settings } from './settings';
import { signIn } from './sign-in';
import { topics } from './topics';

/** All areas of the API: add new ones here. The first route that matches a path answers. */
export const apiAreas: readonly AddRoutes[] = [
  signIn,
  keys,
  profile,
  people,
  owners,
  conversations,
  messages,
  files,
  reactions,
  marks,
  settings,
  secrets,
  members,
  topics,
  scheduled,
  folders,
  previews,
  alerts,
  calls,
  groupCalls,
  instagram,
  realtime,
];
