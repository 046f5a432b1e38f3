// The simulated `electron` module. It has only the members that the shell uses: any other fails at its first use.
export { app, powerMonitor } from './app';
export { autoUpdater } from './auto-updater';
export { BrowserWindow } from './browser-window';
export { ipcMain } from './ipc-main';
export { Menu, MenuItem, Notification, Tray } from './menus';
export { nativeImage } from './native-image';
export { MessageChannelMain } from './ports';
export { screen } from './screen';
export { net, protocol, session } from './session';
export { clipboard, desktopCapturer, dialog, safeStorage, shell, systemPreferences } from './system';
export { utilityProcess } from './utility-process';
