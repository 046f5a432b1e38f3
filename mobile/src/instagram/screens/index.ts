import type { ScreenDef } from '../../ui/stack';

/*
 * Regions of the routes to come. Settings: IgAccounts with the section { place: 8, label: 'settings_nav_instagram', icon: 'camera' };
 * in that section IgConnectBusiness IgConnectPersonal IgAccountSettings.
 * All others: pane.
 */
export const instagramScreens: readonly ScreenDef[] = [];
