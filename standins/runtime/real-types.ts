// Never run, only type-checked: the stand-in must fit Electron's own type definitions.
import type * as Real from 'electron';
import type * as Standin from './electron';

/** The same type with every member optional, at any depth: the stand-in has only those that the shell uses. */
type Some<T> = T extends (...args: never[]) => infer Result
  ? (...args: never[]) => Some<Result>
  : T extends Promise<infer Value>
    ? Promise<Some<Value>>
    : T extends object
      ? { [Key in keyof T]?: Some<T[Key]> | undefined }
      : T;
declare function fits<T>(part: Some<T>): void;

export function check(own: typeof Standin): void {
  fits<Real.App>(own.app);
  fits<Real.AutoUpdater>(own.autoUpdater);
  fits<Real.Dialog>(own.dialog);
  fits<Real.Shell>(own.shell);
  fits<Real.Clipboard>(own.clipboard);
  fits<Real.SafeStorage>(own.safeStorage);
  fits<Real.SystemPreferences>(own.systemPreferences);
  fits<Real.DesktopCapturer>(own.desktopCapturer);
  fits<Real.Screen>(own.screen);
  fits<Real.IpcMain>(own.ipcMain);
  fits<Real.Net>(own.net);
  fits<Real.Protocol>(own.protocol);
  fits<Real.Session>(own.session.defaultSession);
  fits<Real.BrowserWindow>(new own.BrowserWindow());
  fits<Real.Notification>(new own.Notification());
  fits<Real.Tray>(new own.Tray(''));
  fits<Real.NativeImage>(own.nativeImage.createEmpty());
  fits<Real.UtilityProcess>(own.utilityProcess.fork(''));
  fits<Real.MessageChannelMain>(new own.MessageChannelMain());
}
