/** On the root element of a panel's page while a sheet, a dialog or the tour's card has its buttons along the lower edge. */
export const COVERED_MARK = "data-covered";
