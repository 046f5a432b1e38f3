export const AvatarCropScreen = () => null;
