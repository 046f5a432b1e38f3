// The product's worker with a fake library that sends all updates in one go.
import { EventEmitter } from 'node:events';
import { serve } from '../../../desktop/src/tdlib/worker';
import { updates } from './updates';

class Client extends EventEmitter {
  async invoke() {
    for (const update of updates) this.emit('update', update);
    return { _: 'ok' };
  }
  async close(): Promise<void> {
    this.emit('close');
  }
  isClosed = () => false;
}

serve({ configure() {}, execute: () => null, createBareClient: () => new Client() }, () => '');
