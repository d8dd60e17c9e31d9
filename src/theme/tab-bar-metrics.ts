/** Height of the home screen's tab bar above the bottom safe-area inset. */
export const TAB_BAR_DESIGN_H = 70;
export const TAB_BAR_ITEM_H = 50;

export const tabBarMetrics = (bottomInset: number) => ({
  height: TAB_BAR_DESIGN_H + bottomInset,
  paddingBottom: bottomInset,
  paddingTop: 0,
});
