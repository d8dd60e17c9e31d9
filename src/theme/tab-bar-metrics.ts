/** The height of the tab bar without the bottom safe area. */
export const TAB_BAR_DESIGN_H = 70;
export const TAB_BAR_ITEM_H = 50;

export const tabBarMetrics = (bottomInset: number) => ({
  height: TAB_BAR_DESIGN_H + bottomInset,
  paddingBottom: bottomInset,
  paddingTop: 0,
});
