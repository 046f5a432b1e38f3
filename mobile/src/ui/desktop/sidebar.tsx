import { View } from '../kit';

export interface SidebarProps {
  mode: 'full' | 'rail';
  /** Whether this sidebar tells the keyboard which chats it lists: only one of two on screen does. */
  publishes: boolean;
}

/** The window's left column. */
export function Sidebar(_: SidebarProps) {
  return <View style={{ flex: 1 }} />;
}
