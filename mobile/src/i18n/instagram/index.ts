import { merge } from '../dictionary';
import * as core from './core';
import * as accounts from './accounts';
import * as direct from './direct';
import * as comments from './comments';
import * as publish from './publish';
import * as forwarding from './forwarding';
import * as notifications from './notifications';

export const igEn = merge(core.en, accounts.en, direct.en, comments.en, publish.en, forwarding.en, notifications.en);

export const igUk = merge(core.uk, accounts.uk, direct.uk, comments.uk, publish.uk, forwarding.uk, notifications.uk);
