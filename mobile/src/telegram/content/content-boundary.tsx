import { Component, type ErrorInfo, type ReactNode } from 'react';
import type { td } from '../../tg-core';

export interface ContentBoundaryProps {
  message: td.message;
  /** The guarded part of the message, for the log. */
  part: 'row' | 'content';
  fallback: ReactNode;
  children: ReactNode;
}

interface State {
  message: td.message;
  failed: boolean;
}

const DEEPEST = 6;

/** Catches the rendering errors of one message, so that the rest of the chat stays visible. Tries again when the message changes. */
export class ContentBoundary extends Component<ContentBoundaryProps, State> {
  override state: State = { message: this.props.message, failed: false };

  static getDerivedStateFromError = (): Partial<State> => ({ failed: true });
  static getDerivedStateFromProps = ({ message }: ContentBoundaryProps, state: State): State | null =>
    message === state.message ? null : { message, failed: false };

  /** Logs where the error happened, but nothing of the message's text. */
  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    const { message, part } = this.props;
    const name = error instanceof Error ? error.name : typeof error;
    const views = (componentStack ?? '').split('\n').filter((line) => line.trim());
    const stack = views.slice(0, DEEPEST).map((line) => line.trim());
    const type = (message.content as td.MessageContent | undefined)?.['@type'] ?? '?';
    console.warn(`[tg message ${part}] ${type}: ${name} in ${stack.join(' < ')}`);
  }

  override render(): ReactNode {
    return this.state.failed ? this.props.fallback : this.props.children;
  }
}
