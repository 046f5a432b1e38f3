import { contextBridge, ipcRenderer } from 'electron';

contextBridge.exposeInMainWorld('pill', {
  back: () => ipcRenderer.send('pill', 'back'),
  stop: () => ipcRenderer.send('pill', 'stop'),
  answer: () => ipcRenderer.send('pill', 'answer'),
});
